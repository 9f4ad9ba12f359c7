require_relative "mesh_lists"
require_relative "scripts"

module KeloForDizuruZe
  # A model or a definition at the end of one path through the instances, with the nearest instance's material.
  # Inside a proxy, its file stands for all faces.
  Placement = Struct.new(:definition, :transform, :material, :inside_proxy) do
    def self.of(outermost) = new(outermost, Geom::IDENTITY, nil).with_all_inside

    def entities = definition.entities
    def proxy = definition.is_a?(Dizuruze::Definition) ? definition.proxy : nil
    def faces_by_material = entities.grep(Dizuruze::Face).group_by(&:material)

    def with_all_inside(found = [])
      found << self
      entities.instances.each do |instance|
        inner = Geom.compose(transform, instance.transform)
        Placement.new(instance.definition, inner, instance.material || material, inside_proxy || !proxy.nil?)
                 .with_all_inside(found)
      end
      found
    end
  end

  # Builds a model in the scripts' renderer: meshes directly, all else through Python.
  class SceneExport
    # Quillix holds the stored scene of one model: its options, and materials that others refer to.
    module StoredScene
      # Where the options of a model that has none differ from the stored defaults, which tear thin lines, leave metal
      # black inside, and have a black sky.
      FIRST_PICTURE = {
        "SettingsImageSampler" => { "type" => "1", "dmc_minSubdivs" => "2" },
        "SettingsOptions" => { "mtl_limitDepth" => "0", "mtl_maxDepth" => "5" },
        "SettingsEnvironment" => { "use_bg" => "1", "bg_color" => "<r>0.78</r><g>0.85</g><b>0.92</b>" }
      }.freeze
      DEFAULTS = Quillix.serialize_to_xml(nil).tap do |text| # before any script has read a model
        FIRST_PICTURE.each do |type, values|
          values.each do |name, value|
            text.sub!(/ name="#{type}".*? name="#{name}".*?<value>\K.*?(?=<\/value>)/m, value) or raise "no #{name}"
          end
        end
      end.freeze

      def self.options_of(model)
        data = model.attribute_dictionary(DICTIONARY)&.[]("serial_data")
        return DEFAULTS unless data

        read(model, data) if !data.equal?(@data) || old_materials?(model)
        Quillix.serialize_to_xml(nil)
      end

      # Of an old model this also offers the upgrade, which comes back with each render until it is done: the user
      # may have refused it, or taken it back.
      def self.read(model, data)
        @data = nil
        model.extend_last_operation { Quillix.old_deserialize(model) } or
          raise Error, "the scene that is stored in the model cannot be read"
        @data = data
        return unless old_materials?(model)

        Scripts.warn("faces with materials of an older version are grey until the model is upgraded")
      end

      # Before the upgrade, faces name their materials in an attribute.
      def self.old_materials?(model)
        model.all_entities.any? { _1.attribute_dictionary(DICTIONARY)&.[]("kelo_material") }
      end
    end

    # How many triangles may be copies, made where several nodes show one geometry (see takes_copies?). More copies
    # take longer to prepare than they save.
    MOST_COPIES = 100_000

    # Metres from which on the renderer's single precision would show.
    FAR = 10_000

    # What lies far away, as on a map, is told from an origin near it, which all within its REACH share. It must stay
    # when the camera moves or the model changes, since many textures move with it: so it is a multiple of STEP, near
    # the first thing that was drawn.
    REACH = 30_000
    STEP = 3_600

    # Metres within which the faces of one definition share an origin: patterns would break where two meet.
    LANDSCAPE = 100_000
    ZERO = [0, 0, 0].freeze

    def initialize(model)
      @model = model
      @material_names = {}
      @mesh_count = @copies = 0
    end

    def export
      stored_options = StoredScene.options_of(@model)
      placements = Placement.of(@model)
      @origin = origin_of_scene(placements)
      Scripts.call(:load_assets, :options, attribute(@model, "xml") || stored_options, attribute(@model, "xml_folder"))
      camera = @model.camera
      from_origin = Geom.placement(at: @origin.map(&:-@))
      placements.each { _1.transform = Geom.compose(from_origin, _1.transform) } unless @origin == ZERO
      placements.group_by(&:definition).each_value { |same| export_definition(same) }
      Scripts.call(:set_camera, Geom.compose(from_origin, camera.transform), camera.fov, camera.target_distance)
    end

    private

    def attribute(owner, key) = owner.attribute_dictionary(DICTIONARY)&.[](key)

    def export_definition(placements)
      drawn = placements.reject(&:inside_proxy)
      geometries = drawn.empty? ? {} : create_geometries(drawn.first, drawn.size)
      drawn.each do |placement|
        geometries.each do |(own, origin), geometry|
          transform = placement.transform
          transform = Geom.compose(transform, Geom.placement(at: origin)) unless origin == ZERO
          Scripts.call(:add_node, geometry, material_name(own || placement.material, origin), transform)
        end
      end
      lights = placements.first.entities.grep(Dizuruze::Light)
      placements.each do |placement|
        lights.each do |light|
          Scripts.call(:load_assets, :lights, light.xml, nil, Geom.compose(placement.transform, light.transform))
        end
      end
    end

    # Zero for a point near it.
    def origin_near(point) = point.map { |part| part.abs < FAR ? 0 : (part / STEP).round * STEP }

    def reaches?(origin, (x, y, z), reach = REACH)
      (x - origin[0]).abs < reach && (y - origin[1]).abs < reach && (z - origin[2]).abs < reach
    end

    # A large face may span zero though its corners are far away.
    def nearest_to_zero(face) = face.points.transpose.map { |parts| 0.clamp(*parts.minmax) }

    # Zero, if the camera or anything in its reach stands near it; else near the first thing in its reach.
    def origin_of_scene(placements)
      eye = @model.camera.eye
      things = placements.lazy.filter_map do |placement|
        face = placement.entities.find { _1.is_a?(Dizuruze::Face) }
        Geom.apply(placement.transform, face ? nearest_to_zero(face) : ZERO) if face || placement.proxy
      end
      things = things.select { reaches?(eye, _1) }
      return ZERO if origin_near(eye) == ZERO || things.any? { origin_near(_1) == ZERO }

      origin_near(things.first || eye)
    end

    # The origins from which the corners of a definition's faces are told, each with its faces.
    def group_by_origin(faces)
      origins = faces.any? { origin_near(nearest_to_zero(_1)) == ZERO } ? [ZERO] : []
      reaching = ->(point) { origins.find { reaches?(_1, point, LANDSCAPE) } }
      faces.group_by do |face|
        reaching.(face.points.first) || reaching.(nearest = nearest_to_zero(face)) ||
          origin_near(nearest).tap { origins << _1 }
      end
    end

    # Gives the names of the new geometries by the material and the origin of their faces.
    def create_geometries(placement, node_count)
      return { [nil, ZERO] => Scripts.call(:add_proxy, placement.proxy) }.compact if placement.proxy

      names = {}
      group_by_origin(placement.entities.grep(Dizuruze::Face)).each do |origin, near|
        near.group_by(&:material).each do |material, faces|
          name = names[[material, origin]] = "/mesh#{@mesh_count += 1}"
          Kelo.createMesh(name, *MeshLists.of(faces, origin:), !takes_copies?(faces, node_count - 1))
        end
      end
      names
    end

    # Whether each node gets triangles of its own, through which rays find their way sooner than through a ray
    # tree that the nodes share.
    def takes_copies?(faces, count)
      copies = count * faces.sum { _1.points.size - 2 }
      return false if @copies + copies > MOST_COPIES

      @copies += copies
      true
    end

    # The name of the material in the renderer, for faces that are told from this origin; nil stands for grey.
    def material_name(material, origin)
      return unless material

      @material_names.fetch([material, origin]) do |key|
        @material_names[key] = nil # grey, for a slot that leads back to this material
        @material_names[key] = load_material(material, origin)
      end
    end

    def load_material(material, origin)
      unless material.slots.empty?
        return Scripts.call(:add_multi_material, material.slots.map { |id, slot| [id, material_name(slot, origin)] })
      end

      text = attribute(material, "xml") || stored_material(material) || KeloForDizuruZe.convert_material(material)
      folder = attribute(material, "xml_folder")
      Scripts.call(:load_assets, :material, text, folder, [@origin, origin], paint_on(material))
    rescue Error => e
      raise Error, "the material #{material.name}: #{e.message}"
    end

    # What the user has changed of the material since its layers were stored: the text of a plain material, and the
    # parameters that count in its layer. Nil if nothing has changed. One that is painted in the grey that it had
    # counts, too: hence equal?.
    def paint_on(material)
      stored = attribute(material, "look") || material.look
      color, texture, alpha = stored.zip(material.look).map { |before, now| !before.equal?(now) }
      changed = color || texture ? %w[color color_tex color_tex_mult use_color_tex_alpha_as_transparency] : []
      changed << "transparency" if alpha
      [KeloForDizuruZe.convert_material(material), changed] unless changed.empty?
    end

    # The asset text of the record that is stored in the material. Nil if the record cannot be read or has no
    # layers.
    def stored_material(material)
      record, type = %w[kelo_material kelo_material_type].map { |key| attribute(material, key) }
      return unless record.is_a?(Array) && type

      text = Quillix.convert_material(record, type)
      return text if text&.include?("<Asset ")

      Scripts.warn("what is stored in the material #{material.name} gives nothing to render: its colour is used")
      nil
    end
  end
end
