# The house, rendered small.

require "tmpdir"
$LOAD_PATH.unshift("#{ENV.fetch("KELO_STAGE")}/ruby")
require "modeller"
require "minitest/autorun" # last: the tests run at exit, before the bridge ends

module SmallPicture
  def render(**settings)
    stored = active_model.attribute_dictionary(KeloForDizuruZe::DICTIONARY)
    stored["xml"] = stored["xml"].gsub(/(name="img_(?:width|height)".*\n\s*<value>)(\d+)/) { "#{$1}#{$2.to_i / 10}" }
    Dir.mktmpdir { SmallPicture::IMAGE.load(super("#{_1}/house.png", **settings)) }
  end

  IMAGE = Kelo::QImage.new
  KeloForDizuruZe.singleton_class.prepend(self)
end

class HouseTest < Minitest::Test
  def test_sky_wall_roof_and_tree
    _, warnings = capture_io { load "#{__dir__}/house.rb" }
    assert_equal %w[sky sun], warnings.lines.map { _1[/stands in for the (\w+)/, 1] || _1 }.sort

    seen = { sky: [60, 3], wall: [66, 46], roof: [55, 27], tree: [98, 24] }.transform_values { SmallPicture::IMAGE.getPixel(*_1) }
    seen[:sky].then { |red, _, blue, alpha| assert blue > red + 40 && alpha == 255, "sky: #{seen}" }
    seen[:wall].then { |red, _, blue| assert red > 150 && red > blue + 40, "sunlit brick: #{seen}" }
    seen[:roof].then { |red, _, blue| assert blue.between?(red, 170), "slate, not red: #{seen}" }
    seen[:tree].then { |red, green, blue| assert green > [red, blue].max, "leaves: #{seen}" }
  end
end
