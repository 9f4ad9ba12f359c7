# The methods that the extensions and the Python scripts call on the plug-in's Ruby side. This file itself
# needs no extension.

require_relative "dizuruze"
require_relative "asset_text"

module KeloForDizuruZe
  DICTIONARY = "{DD17A615-9867-4806-8F46-B37031D7F153}".freeze

  Item = Struct.new(:ent, :definition, :id) # a value of Kelo::NodeGraph

  module_function

  def active_model = Dizuruze.active_model
  def get_observer_for_object(entities) = entities.observer
  def find_skp_material(name) = active_model.materials[name]
  def hack_delete_skp_material(material) = active_model.materials.remove(material)
  def grab_all_entities = active_model.all_entities
  def convert_material(material) = AssetText.plain_material(material)

  # The material looks like the layers that are stored in it. What its user changes from now on is paint on them.
  def evaluate_material(material)
    material&.attribute_dictionary(DICTIONARY)&.[]=("look", material.look)
    nil
  end

  # Python calls the methods below with an array of strings.

  def create_material((_kind, name)) = active_model.materials.add(name).name
  def browse_for_file(_texts) = UI.answers.shift || ""

  def fill_multi_material((name, *ids_and_names))
    materials = active_model.materials
    materials[name].slots = ids_and_names.each_slice(2).to_h { |id, slot| [Integer(id), materials[slot]] }
    name
  end
end
