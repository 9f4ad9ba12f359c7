# The four functions of Quillix, as the real Ruby calls them.

require "digest"
require "minitest/autorun"
require "kelo_for_dizuruze"
require "Quillix"
require_relative "stored"

class TestQuillix < Minitest::Test
  include Stored

  OLD_LIGHT = Stored.bytes(0x10000, 1.0, 0.5, 0.25, 0.1, 2.0, 1234567.0, 1.0, 100, 200, 3, false).freeze

  def setup = load_scene(version(6), options, material_list([]))

  def load_scene(*content)
    model = Dizuruze.new_model
    model.attribute_dictionary(KeloForDizuruZe::DICTIONARY, true)["serial_data"] = bytes(*content)
    result = nil
    @asked = capture_io { result = Quillix.old_deserialize(model) }.last
    result
  end

  def convert(material) = Quillix.convert_material(material.drop(4), material.first)

  # A sky of the first version without a sun of its own shows the default sun.
  def default_turbidity = value(convert(layered("M", diffuse(texture: bytes(12, version(1), false)))), "turbidity")

  def test_an_old_light_gives_its_known_text
    text = Quillix.convert_light(OLD_LIGHT, 2)
    assert_equal "2f9331065e5bf13a66422c438d35c34817adb7af", Digest::SHA1.hexdigest(text)
    assert_equal Encoding::UTF_8, text.encoding
    assert_equal text, Quillix.convert_light(OLD_LIGHT.map { |byte| byte + 256 }, 2)
    assert_equal "", Quillix.convert_light(bytes(version(1), zeros(109)), 7)
  end

  def test_what_cannot_be_converted_is_nil
    [[OLD_LIGHT, 1], [OLD_LIGHT, 8], [OLD_LIGHT, -1], [OLD_LIGHT[0..-2], 2], [[], :unseen], [nil, 2],
     [OLD_LIGHT.pack("C*"), 2], [Class.new(Array).new(OLD_LIGHT), 2]].each do |record, type|
      assert_nil Quillix.convert_light(record, type)
    end
    assert_nil convert(bytes(1, version(2), -1))
    assert_nil convert(bytes(3, version(3), 1.0, false) * 50_000)
    assert_nil convert(layered("long" * 2000))
    assert_nil convert(bytes(1, version(2), 1000, diffuse * 1000, 1, 0, named("&" * 1000)))
  end

  def test_rubys_own_conversions_raise
    assert_raises(TypeError) { Quillix.convert_light(OLD_LIGHT, "2") }
    assert_raises(TypeError) { Quillix.convert_light(OLD_LIGHT + [nil], 2) }
    assert_raises(RangeError) { Quillix.convert_material(OLD_LIGHT, 2**32) }

    shrinking = OLD_LIGHT.dup
    shrinking[0] = Object.new.tap { |element| element.define_singleton_method(:to_int) { shrinking.clear.size } }
    assert_raises(TypeError) { Quillix.convert_light(shrinking, 2) }
  end

  def test_old_names_are_made_unique_against_the_scene
    old = bytes(1, version(1), 0, 1, 0, "Glass7")
    assert_equal ["/Glass"], urls(convert(old))
    assert load_scene(version(6), options, material_list([layered("Glass")]))
    assert_equal ["/Glass1"], urls(convert(old))
  end

  def test_sides_of_one_name_stay_apart
    { "Both" => %w[/Side /Side1], "Side" => %w[/Side1 /Side2] }.each do |name, sides|
      text = convert(two_sided(name, first_layered("Side1"), first_layered("Side2")))
      assert_equal [*sides, "/#{name}"], urls(text).grep_v(/BRDF/)
      assert_equal sides, %w[front back].map { value(text, _1) }
    end
  end

  def test_what_an_effect_around_two_sides_hides_is_told
    sides = two_sided("Sheet", layered("Front"), layered("Back"))
    { sides => "", bump("Rough", layered("Flat")) => "", bump("Rough", sides) => /"Rough" has an effect.* only the second/ }
      .each { |material, warning| assert_output("", warning) { convert(material) } }
  end

  def test_references_are_followed_into_the_scene_but_not_round_a_ring
    ring = bump("A", reference("U"), uuid: "U")
    assert load_scene(version(6), options, material_list([ring, layered("B", uuid: "V")]))
    assert_equal "  <Assets>\n  </Assets>\n", convert(ring)
    assert_equal ["/Ü/BRDFDiffuse", "/Ü"], urls(convert(bump("Ü", reference("v"))))
  end

  def test_each_version_of_a_scene
    list = material_list([])
    { 1 => [], 2 => [list], 3 => [list, sun(5.0)], 4 => [list, sun(5.0), sky(7.0).drop(4)], 5 => [list],
      6 => [list] }.each do |number, parts|
      scene = bytes(version(number), options(width: number), *parts)
      assert_equal false, load_scene(scene[0..-2])
      assert_equal true, load_scene(scene)
      assert_equal number < 6, @asked.include?("An upgrade will be required")
      assert_equal number.to_s, value(Quillix.serialize_to_xml(nil), "img_width")
      assert_equal({ 3 => "5", 4 => "7" }[number], default_turbidity) if [3, 4].include?(number)
    end
  end

  def test_a_scene_that_is_refused_leaves_default_options
    assert_nil Quillix.old_deserialize(false)
    assert_equal false, Quillix.old_deserialize(Dizuruze.new_model)
    assert_equal false, Quillix.old_deserialize(Object.new)
    [version(6, 1), version(7), version(0)].each do |word|
      setup
      assert_equal false, load_scene(word, options, material_list([]))
      text = Quillix.serialize_to_xml(nil)
      assert_equal "800", value(text, "img_width")
      assert_equal 23, text.scan("<Assets>").size
    end
  end

  def test_a_conversion_leaves_the_scenes_sun_alone
    load_scene(version(3), options, material_list([]), sun(5.0))
    assert_equal "9", value(convert(layered("M", diffuse(texture: sky(9.0)))), "turbidity")
    assert_equal false, load_scene(version(3), options, material_list([]), sun(2.0)[0..-2])
    assert_equal "5", default_turbidity
  end

  def test_the_collector_harms_nothing
    material = layered("M", diffuse(texture: bitmap("a.png")))
    all = -> { [convert(material), Quillix.convert_light(OLD_LIGHT, 2), Quillix.serialize_to_xml(nil)] }
    expected = all.call
    GC.compact
    GC.stress = true
    assert_equal expected, all.call
  ensure
    GC.stress = false
  end

  def test_it_needs_the_modeller
    output = IO.popen([RbConfig.ruby, "-I", ENV["KELO_STAGE"], "-e", "require 'Quillix'"], err: %i[child out], &:read)
    assert_match(%r{undefined class/module Dizuruze}, output)
  end
end
