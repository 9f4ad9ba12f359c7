require_relative "mesh_lists"
require_relative "scripts"

module KeloForDizuruZe
  # A model or a definition at the end of one path through the instances, with the nearest instance's material.
  # Inside a proxy, its file stands for all faces.
  Placement = Struct.new(:definition, :transform, :material, :inside_proxy) do
    def self.of(outermost, transform = Geom::IDENTITY) = new(outermost, transform, nil).with_all_inside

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
      DEFAULTS = Quillix.serialize_to_xml(nil) # before any script has read a model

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

    def initialize(model)
      @model = model
      @material_names = { nil => nil }
      @mesh_count = @copies = 0
    end

    def export
      stored_options = StoredScene.options_of(@model)
      Scripts.call(:load_assets, :options, attribute(@model, "xml") || stored_options, attribute(@model, "xml_folder"))
      camera = @model.camera
      from_camera = Geom.placement(at: far_part(camera.eye).map(&:-@))
      Placement.of(@model, from_camera).group_by(&:definition).each_value { |placements| export_definition(placements) }
      Scripts.call(:set_camera, Geom.compose(from_camera, camera.transform), camera.fov, camera.target_distance)
    end

    private

    def attribute(owner, key) = owner.attribute_dictionary(DICTIONARY)&.[](key)

    def export_definition(placements)
      drawn = placements.reject(&:inside_proxy)
      origin = origin_of_faces(placements.first)
      geometries = drawn.empty? ? {} : create_geometries(drawn.first, drawn.size, origin)
      drawn.each do |placement|
        transform = Geom.compose(placement.transform, Geom.placement(at: origin))
        geometries.each do |own, geometry|
          Scripts.call(:add_node, geometry, material_name(own || placement.material), transform)
        end
      end
      lights = placements.first.entities.grep(Dizuruze::Light)
      placements.each do |placement|
        lights.each do |light|
          Scripts.call(:load_assets, :lights, light.xml, nil, Geom.compose(placement.transform, light.transform))
        end
      end
    end

    # A point in whole metres near one that is far away, as on a map; else zero.
    def far_part(point) = point.map { |part| part.abs < FAR ? 0 : part.round }

    # The point from which the corners of a definition's faces are told.
    def origin_of_faces(placement)
      corners = placement.proxy ? [] : placement.entities.grep(Dizuruze::Face).map { _1.points.first }
      corners.empty? ? [0, 0, 0] : far_part(corners.transpose.map { |parts| parts.min_by(&:abs) })
    end

    # Gives the names of the new geometries by the material of their faces.
    def create_geometries(placement, node_count, origin)
      return { nil => Scripts.call(:add_proxy, placement.proxy) }.compact if placement.proxy

      placement.faces_by_material.transform_values do |faces|
        name = "/mesh#{@mesh_count += 1}"
        Kelo.createMesh(name, *MeshLists.of(faces, origin:), !takes_copies?(faces, node_count - 1))
        name
      end
    end

    # Whether each node gets triangles of its own, through which rays find their way sooner than through a ray
    # tree that the nodes share.
    def takes_copies?(faces, count)
      copies = count * faces.sum { _1.points.size - 2 }
      return false if @copies + copies > MOST_COPIES

      @copies += copies
      true
    end

    # The name of the material in the renderer; nil stands for grey.
    def material_name(material)
      @material_names.fetch(material) do
        @material_names[material] = nil # grey, for a slot that leads back to this material
        @material_names[material] = load_material(material)
      end
    end

    def load_material(material)
      unless material.slots.empty?
        return Scripts.call(:add_multi_material, material.slots.map { |id, slot| [id, material_name(slot)] })
      end

      text = attribute(material, "xml") || stored_material(material) || KeloForDizuruZe.convert_material(material)
      Scripts.call(:load_assets, :material, text, attribute(material, "xml_folder"))
    rescue Error => e
      raise Error, "the material #{material.name}: #{e.message}"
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
