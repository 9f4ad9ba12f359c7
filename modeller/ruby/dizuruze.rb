# The modeller: a model of faces, placed definitions and lights, with materials, a camera and undo.
# Metres, z up. A transform is 16 numbers: the three axes and the offset, each followed by one that is not read.

require "set"
require_relative "geom"

MB_OK = 0
MB_YESNO = 4
IDOK = 1
IDYES = 6
IDNO = 7

# The modeller's dialogs, without a user: a script puts its answers into `answers` beforehand.
module UI
  def self.answers = @answers ||= []

  def self.messagebox(text, buttons = MB_OK)
    $stderr.puts text
    answers.shift || (buttons == MB_YESNO ? IDNO : IDOK)
  end
end

module Dizuruze
  def self.active_model = @active_model ||= Model.new
  def self.new_model(path = "") = @active_model = Model.new(path)

  # Names of materials and files are UTF-8, whatever the locale says.
  def self.utf8(name) = String.new(name, encoding: Encoding::UTF_8)

  class AttributeDictionary
    def initialize(model)
      @model = model
      @values = {}
    end

    def [](key) = @values[key]

    # Gives self, since native callers take any other answer for a failure.
    def []=(key, value)
      change { @values[key] = value }
      self
    end

    def delete_key(key) = change { @values.delete(key) }

    private

    def change
      before = @values.dup
      @model.on_undo { @values = before }
      yield
    end
  end

  # What all things of a model share: attributes, and changes that can be taken back.
  module InModel
    attr_reader :model

    def attribute_dictionary(name, create = false)
      dictionaries = @dictionaries || {}
      return dictionaries[name] if dictionaries.key?(name) || !create

      change(:@dictionaries, dictionaries.merge(name => AttributeDictionary.new(model)))[name]
    end

    def inspect = "#<#{self.class}>"

    private

    def change(variable, value)
      before = instance_variable_get(variable)
      model.on_undo { instance_variable_set(variable, before) }
      instance_variable_set(variable, value)
    end
  end

  class Model
    include InModel
    attr_reader :path, :materials, :entities, :camera, :definitions

    def initialize(path = "")
      @model = self
      @path = path
      @materials = Materials.new(self)
      @entities = Entities.new(self, nil)
      @camera = Camera.new(self)
      @definitions = []
      @last_id = 0
      @open_operation = nil
      @operations = []
    end

    def define(name)
      change(:@definitions, definitions + [Definition.new(self, name)]).last
    end

    def all_entities = entities.to_a + definitions.flat_map { |definition| definition.entities.to_a }
    def next_id = @last_id += 1

    # Whatever changes the model hands a block to on_undo that takes the change back.
    def on_undo(&step)
      @open_operation&.push(step)
    end

    def start_operation(_name)
      return false if @open_operation

      @open_operation = []
      true
    end

    def commit_operation
      return false unless @open_operation

      @operations.push(close_operation)
      true
    end

    def abort_operation = @open_operation ? take_back(close_operation) : false
    def undo = @open_operation || @operations.empty? ? false : take_back(@operations.pop)

    # Whatever operation the block commits is taken back together with the one before it.
    def extend_last_operation
      last = @operations.last
      yield
    ensure
      last.concat(@operations.pop) unless last.nil? || last.equal?(@operations.last)
    end

    private

    def close_operation = @open_operation.tap { @open_operation = nil }

    def take_back(steps)
      steps.reverse_each(&:call)
      true
    end
  end

  class Camera
    include InModel
    attr_reader :eye, :target, :up, :fov # fov in degrees, across the image

    def initialize(model)
      @model = model
      @eye = [7.0, -10.0, 5.0]
      @target = [0.0, 0.0, 0.0]
      @up = [0.0, 0.0, 1.0]
      @fov = 50.0
    end

    def set(eye, target, up = [0, 0, 1])
      eye, target, up = [eye, target, up].map { |point| Geom.point(point) }
      sideways = Geom.cross(Geom.difference(target, eye), up)
      raise ArgumentError, "the camera looks nowhere, or along its up direction" unless Geom.unit(sideways)

      change(:@eye, eye)
      change(:@target, target)
      change(:@up, up)
      self
    end

    def fov=(degrees)
      raise ArgumentError, "a field of view lies between 0 and 180 degrees" unless degrees > 0 && degrees < 180

      change(:@fov, degrees.to_f)
    end

    def target_distance = Geom.length(Geom.difference(target, eye))

    # The camera looks along its own -z, with y up.
    def transform
      back = Geom.unit(Geom.difference(eye, target))
      right = Geom.unit(Geom.cross(up, back))
      Geom.transform(right, Geom.cross(back, right), back, eye)
    end
  end

  Texture = Struct.new(:filename)

  class Material
    include InModel
    attr_reader :name, :color, :alpha, :texture
    attr_reader :slots # materials by material id; only a multi-material has any
    alias display_name name

    def initialize(model, name)
      @model = model
      @name = name
      @color = [128, 128, 128]
      @alpha = 1.0
      @texture = nil
      @slots = {}.freeze
    end

    def color=(rgb)
      raise ArgumentError, "a colour is three numbers" unless rgb.size == 3
      shares = rgb.all? { (0..1).cover?(_1) } && rgb.any? { !_1.is_a?(Integer) && _1.positive? }
      raise ArgumentError, "colours go from 0 to 255" if shares

      change(:@color, rgb.map { |part| Integer(part).clamp(0, 255) })
    end

    def alpha=(opacity)
      change(:@alpha, Float(opacity).clamp(0.0, 1.0))
    end

    def texture=(path)
      change(:@texture, path && Texture.new(Dizuruze.utf8(File.path(path))))
    end

    # What the modeller itself shows of it.
    def look = [color, texture, alpha]

    def slots=(materials_by_id)
      change(:@slots, materials_by_id.dup.freeze)
    end
  end

  class Materials
    include InModel
    include Enumerable

    def initialize(model)
      @model = model
      @list = []
    end

    def each(&) = @list.each(&)
    def length = @list.length

    def [](index_or_name)
      return find { |material| material.name == index_or_name } if index_or_name.is_a?(String)

      @list[index_or_name] unless index_or_name.negative?
    end

    def add(name)
      unless @list.equal?(@known) # materials were removed, maybe by an undo
        @taken = to_set { |material| material.name.downcase(:fold) }
        @numbers = Hash.new(0) # the last ones that were put behind each name
      end
      free = name = Dizuruze.utf8(name).scrub
      free = "#{name}#{@numbers[name.downcase(:fold)] += 1}" while @taken.include?(free.downcase(:fold))
      @taken.add(free.downcase(:fold))
      change(:@list, @known = @list + [Material.new(model, free)]).last
    end

    def remove(material)
      return false unless include?(material)

      model.all_entities.each { |entity| entity.material = nil if entity.material.equal?(material) }
      each { |other| other.slots = other.slots.reject { |_, used| used.equal?(material) } }
      change(:@list, @list - [material])
      true
    end
  end

  class Entity
    include InModel
    attr_reader :entityID, :material, :parent

    def initialize(parent)
      @model = parent.model
      @parent = parent
      @entityID = @model.next_id
      @material = nil
      @valid = true
      @model.on_undo { @valid = false }
    end

    def valid? = @valid
    def invalidate = change(:@valid, false)

    def material=(material)
      raise TypeError, "not a material: #{material.inspect}" unless material.nil? || material.is_a?(Material)

      change(:@material, material)
    end
  end

  class Face < Entity
    attr_reader :points, :uvs, :normal

    def initialize(parent, points, uvs, normal)
      super(parent)
      @points = points
      @uvs = uvs
      @normal = normal
    end
  end

  class Instance < Entity
    attr_reader :definition, :transform

    def initialize(parent, definition, transform)
      super(parent)
      @definition = definition
      @transform = transform
    end
  end

  class Light < Entity
    attr_reader :xml, :transform

    def initialize(parent, xml, transform)
      super(parent)
      @xml = xml
      @transform = transform
    end
  end

  class Entities
    include InModel
    include Enumerable
    attr_accessor :observer

    def initialize(model, definition)
      @model = model
      @definition = definition
      @list = [] # erased entities stay in the list, for undo
      @instances = []
    end

    def each
      return to_enum unless block_given?

      @list.each { |entity| yield entity if entity.valid? }
      self
    end

    def include?(entity) = entity.is_a?(Entity) && entity.parent.equal?(self) && entity.valid?
    def instances = @instances.select(&:valid?)

    # A face is flat and convex; its front is where the points run counter-clockwise.
    def add_face(points, uvs = nil)
      raise ArgumentError, "a face needs one uv for each point" if uvs && uvs.size != points.size

      add_face_with_area(points.map { Geom.point(_1) }, uvs&.map { |u, v| [Float(u), Float(v)] }) or
        raise ArgumentError, "a face needs an area"
    end

    def fill_from_mesh(mesh)
      mesh.polygons.each { |points| add_face_with_area(points, nil) }
      true
    end

    def place(definition, transform = Geom::IDENTITY)
      raise ArgumentError, "#{definition.name} cannot stand inside itself" if definition.holds?(@definition)

      add(Instance.new(self, definition, Geom.checked_transform(transform))).tap { |placed| @instances << placed }
    end

    # xml is the text from Quillix.convert_light, which is empty for a kind of light that it does not know.
    def add_light(xml, transform = Geom::IDENTITY)
      raise ArgumentError, "this is no asset text of a light" unless xml.to_s.include?("<Asset ")

      add(Light.new(self, xml.to_str, Geom.checked_transform(transform)))
    end

    def erase(entity)
      return false unless include?(entity)

      entity.invalidate
      observer&.onElementRemoved(self, entity.entityID)
      true
    end

    private

    def add(entity)
      @list << entity
      entity
    end

    def add_face_with_area(points, uvs)
      normal = Geom.normal(points)
      add(Face.new(self, points, uvs, normal)) if normal
    end
  end

  # A definition can be placed many times. A group is a definition that is placed once.
  class Definition
    include InModel
    attr_reader :name, :entities, :entityID
    attr_reader :proxy # a mesh file that is rendered in place of the faces, or nil

    def initialize(model, name)
      @model = model
      @name = name
      @entityID = model.next_id
      @entities = Entities.new(model, self)
      @proxy = nil
    end

    def proxy=(file)
      change(:@proxy, file && Dizuruze.utf8(File.path(file)))
    end

    # Whether this definition is the other one, or contains it at any depth.
    def holds?(other)
      return false unless other

      equal?(other) || entities.instances.map(&:definition).uniq.any? { |inner| inner.holds?(other) }
    end
  end
end
