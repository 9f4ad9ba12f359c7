# From a model to its picture, through both extensions and both Python modules.

require "fileutils"
require "tmpdir"
STAGE = ENV.fetch("KELO_STAGE")
$LOAD_PATH.unshift("#{STAGE}/ruby")
require "modeller"
require "minitest/autorun" # last: the tests run at exit, before the bridge ends
require_relative "assets"
require_relative "../../assets/tests/stored"

class RoadTest < Minitest::Test
  include KeloForDizuruZe
  Product = KeloForDizuruZe
  COLORS = { black: [0, 0, 0], red: [1, 0, 0], green: [0, 1, 0], blue: [0, 0, 1], grey: [0.5, 0.5, 0.5],
             white: [1, 1, 1] }.freeze
  # From the oldest record of one: version, colour, bias, decay, intensity, radius, samples, and that it is on.
  POINT_LIGHT = Quillix.convert_light([0x10000, 1, 1, 1, 0, 2, 1, 0, 100, 100, 1, 1].pack("Ve7V3C").bytes, 2).freeze

  # From above, the picture shows four places side by side, at x = -3, -1, 1 and 3.
  def setup
    @folder = Dir.mktmpdir
    @model = Dizuruze.new_model
    @model.camera.set([0, 0, 4], [0, 0, 0], [0, 1, 0])
    @model.camera.fov = 90
    Product.load_options(file("day.orlopt", Assets.options))
    @red, @green, @blue = %i[red green blue].map do |name|
      Product.load_material(file("#{name}.orlmat", Assets.diffuse(color: COLORS[name])))
    end
  end

  def teardown = FileUtils.rm_rf(@folder)

  def file(name, text) = "#{@folder}/#{name}".tap { File.write(_1, text) }
  def stored_material(record) = Product.load_material(file("a.orlmat", Stored.bytes(Stored.version(2), 1, record).pack("C*")))
  def at(x) = Geom.placement(at: [x, 0, 0])

  # An image file with one row of pixels.
  def image_file(name, *pixels)
    image = Kelo::QImage.new
    image.setSize(pixels.size, 1)
    image.setPixels(pixels)
    "#{@folder}/#{name}".tap { image.save(_1) }
  end

  def tile(entities, x, material = nil, uvs: nil)
    corners = [[x - 0.8, -1, 0], [x + 0.8, -1, 0], [x + 0.8, 1, 0], [x - 0.8, 1, 0]]
    entities.add_face(corners, uvs).tap { _1.material = material }
  end

  def picture(warnings: "", **settings)
    image = Kelo::QImage.new
    assert_output(/\A#{@folder}.ä.png after/, warnings) do
      assert image.load(Product.render("#{@folder}/ä.png", **settings))
    end
    image
  end

  def places(image = picture)
    Array.new(4) do |i|
      seen = image.getPixel(image.width * (2 * i + 1) / 8, image.height / 2).take(3)
      COLORS.min_by { |_, color| color.zip(seen).sum { |part, byte| (part - byte / 255.0).abs } }.first
    end
  end

  def test_a_face_takes_its_own_material_then_the_nearest_instances
    inner, outer = %w[Inner Outer].map { @model.define(_1) }
    tile(inner.entities, 0)
    outer.entities.place(inner, at(-1))
    outer.entities.place(inner, at(1)).material = @green
    tile(outer.entities, -3, @blue)
    @model.entities.place(outer, Geom.placement(turn: 180)).material = @red
    @model.entities.place(inner, at(-3))
    assert_equal %i[grey green red blue], places
  end

  def test_each_render_shows_the_model_as_it_is_now
    faces = [-3, -1].map { tile(@model.entities, _1, @green) }
    @model.start_operation("Paint")
    faces.first.material = @red
    @model.entities.erase(faces.last)
    @model.commit_operation
    assert_equal %i[red black black black], places
    @model.undo
    assert_equal %i[green green black black], places
  end

  def test_a_bitmap_beside_its_material_follows_the_faces_coordinates
    bitmap = Kelo::QImage.new
    bitmap.setSize(16, 1)
    bitmap.setPixels([[255, 0, 0, 255]] * 8 + [[0, 0, 255, 255]] * 8)
    bitmap.save("#{@folder}/halves.png")
    text = AssetText.bitmap("/bitmap", "C:\\maps\\halves.png") + Assets.diffuse(color_tex: "/bitmap")
    halves = Product.load_material(file("halves.orlmat", text))
    tile(@model.entities, -3, halves, uvs: [[0.25, 0.5]] * 4)
    tile(@model.entities, -1, halves, uvs: [[0.75, 0.5]] * 4)
    own = @model.define("With coordinates by the metre")
    tile(own.entities, 0.6, halves)
    @model.entities.place(own, Geom.transform([1, 0, 0], [0, 1, 0], [0, 0, 1], [0.9, 0, 0]))
    assert_equal %i[red blue red black], places
  end

  def test_the_modellers_own_pictures_are_cut_out_where_they_are_transparent
    leaf = @model.materials.add("Leaf")
    leaf.texture = image_file("leaf.png", *[[255, 0, 0, 0]] * 8, *[[0, 0, 255, 255]] * 8)
    sheer = @model.materials.add("Sheer")
    sheer.texture, sheer.color, sheer.alpha = leaf.texture.filename, [255, 0, 0], 0.9
    [[leaf, -3], [sheer, 1]].each do |material, x|
      tile(@model.entities, x, material, uvs: [[0.25, 0.5]] * 4)
      tile(@model.entities, x + 2, material, uvs: [[0.75, 0.5]] * 4)
    end
    assert_equal %i[black blue black blue], places
  end

  def test_lights_stand_where_their_instances_do
    Product.load_options(file("night.orlopt", Assets.options(sky: false)))
    [-3, -1, 1, 3].each { tile(@model.entities, _1, @green) }
    lamp = @model.define("Lamp")
    lamp.entities.add_light(POINT_LIGHT, Geom.placement(at: [-1, 0, 0.5]))
    [0, 4].each { @model.entities.place(lamp, at(_1)) }
    assert_equal %i[black green black green], places
  end

  def test_a_proxy_there_and_back
    tree = @model.define("Tree")
    tile(tree.entities, 0, @red)
    tree.entities.place(@model.define("Crown").tap { tile(_1.entities, 0) }, at(2)).material = @green
    assert_equal({ 0 => @red, 1 => @green }, Product.export_proxy(tree, "#{@folder}/tree.klmesh"))

    mesh = Kelo::KLMeshFile.new
    UI.answers << "#{@folder}/tree.klmesh"
    proxy = @model.define("Proxy")
    proxy.proxy = mesh.load(nil)
    assert mesh.addPreviewMeshToEntitiesObject(proxy.entities)
    assert_equal [-0.8, 2.8], proxy.entities.flat_map(&:points).map { _1.first.round(3) }.minmax
    multi = @model.materials[mesh.makeDefaultMultiMaterial("red")]
    assert_equal({ 0 => "red1_ID_0", 1 => "red1_ID_1" }, multi.slots.transform_values(&:name))
    assert_raises(Error) { Product.export_proxy(proxy, "#{@folder}/again.klmesh") }

    @model.entities.place(proxy, at(-3)).material = @blue
    assert_equal %i[blue blue black black], places

    multi.slots = { 0 => @green, 1 => @red }
    @model.entities.place(proxy, at(1)).material = multi
    assert_equal %i[blue blue green red], places
  end

  def test_a_proxy_holds_no_faces_that_would_lose_their_shape
    east, far_east, back = %w[East FarEast Back].map { @model.define(_1) }
    tile(east.entities, 500_000)
    tile(far_east.entities, 3_500_000)
    path = "#{@folder}/tile.klmesh"
    assert_match(/3500 km/, assert_raises(Error) { Product.export_proxy(far_east, path) }.message)
    refute_path_exists path
    back.entities.place(far_east, at(-3_500_000))
    [east, back].each { |kept| assert Product.export_proxy(kept, path) }
  end

  def test_what_stands_at_the_coordinates_of_a_map_keeps_its_place_and_shape
    Product.load_options(file("fine.orlopt", Assets.options(width: 64)))
    door = @model.define("Door").tap { tile(_1.entities, 0, @red) }
    here, far_east = [0, 3_500_000].map do |x|
      @model.camera.set([x + 0.1, 0, 4], [x + 0.1, 0, 0], [0, 1, 0])
      things = [tile(@model.entities, x - 3.05, @green), @model.entities.place(door, at(x + 1.1))]
      picture.getPixels.tap { things.each { |thing| @model.entities.erase(thing) } }
    end
    assert here == far_east, "the pictures differ"
  end

  # A chequered material of which this generator places the squares.
  def chequered(generator)
    axes = [[47 / 64.0, 0, 0], [0, 47 / 64.0, 0], [0, 0, 1], [0, 0, 0]]
    placement = axes.map { |x, y, z| "<vector><x>#{x}</x><y>#{y}</y><z>#{z}</z></vector>" }.join
    Product.load_material(file("#{generator}.orlmat", <<~ASSETS))
      #{Assets.asset("/uvw", "uvw", generator, Assets.parameter("uvw_transform", "transform", placement))}
      #{Assets.plugin("TexChecker", "texture", uvwgen: "/uvw")}
      #{Assets.diffuse(color: COLORS[:black], color_tex: "/TexChecker")}
    ASSETS
  end

  def test_textures_at_the_coordinates_of_a_map_keep_their_place
    Product.load_options(file("fine.orlopt", Assets.options(width: 64)))
    in_world, in_object, on_face = %w[UVWGenPlanarWorld UVWGenObject UVWGenChannel].map { chequered(_1) }
    here, far_east = [0, 3_496_000].map do |x| # whole tiles away, but the origin that is chosen there is not
      @model.camera.set([x + 0.6, 0, 4], [x + 0.6, 0, 0], [0, 1, 0])
      things = [tile(@model.entities, x - 1, in_world), tile(@model.entities, x + 1, in_object)]
      picture.getPixels.flatten.tap { things.each { |thing| @model.entities.erase(thing) } }
    end
    assert_operator here.zip(far_east).map { |a, b| (a - b).abs }.max, :<=, 2 # of 255

    turned = [[-1, -1, 0], [1, -0.5, 0], [1, 0.5, 1], [-1, 0, 1]].map { |x, y, z| [x + 3_496_000, y, z] }
    @model.entities.add_face(turned).material = on_face
    alone = picture.getPixels
    [0, 3_400_000, 3_495_990.4].each { tile(@model.entities, _1) }
    assert alone == picture.getPixels, "faces elsewhere move the texture"
  end

  def test_a_pattern_runs_through_a_landscape
    noise = Assets.plugin("TexNoise", "texture", size: 20_000.0) + Assets.diffuse(color: COLORS[:black], color_tex: "/TexNoise")
    material = Product.load_material(file("noise.orlmat", noise))
    @model.camera.set([0, 0, 70_000], [0, 0, 0], [0, 1, 0])
    whole, parts = [[-70_000, 70_000], [-70_000, -35_000, 35_000, 70_000]].map do |borders|
      faces = borders.each_cons(2).map do |left, right|
        corners = [[left, -9000, 0], [right, -9000, 0], [right, 9000, 0], [left, 9000, 0]]
        @model.entities.add_face(corners).tap { _1.material = material }
      end
      picture.getPixels.flatten.tap { faces.each { |face| @model.entities.erase(face) } }
    end
    assert_operator whole.zip(parts).map { |a, b| (a - b).abs }.max, :<=, 2 # of 255
  end

  def test_of_what_is_inside_a_proxy_only_lamps_are_rendered
    Product.load_options(file("night.orlopt", Assets.options(sky: false)))
    tile(@model.entities, -1, @blue)
    trunk, crown, tree = %w[Trunk Crown Tree].map { @model.define(_1) }
    tile(trunk.entities, -3)
    tile(crown.entities, 0, @green)
    crown.entities.add_light(POINT_LIGHT, Geom.placement(at: [0, 0, 0.5]))
    [tree.entities, @model.entities].zip([-1, 3]) { |entities, x| entities.place(crown, Geom.placement(at: [x, 0, 0.1])) }
    @model.entities.place(tree)
    assert_equal %i[black green black green], places
    Product.export_proxy(trunk, tree.proxy = "#{@folder}/trunk.klmesh")
    assert_equal %i[black blue black green], places
  end

  def test_a_stretched_and_mirrored_slope_is_as_bright_in_a_proxy_as_in_the_model
    Product.load_options(file("headlight.orlopt", Assets.options(sky: false)))
    slope, group, proxy = %w[Slope Group Proxy].map { @model.define(_1) }
    slope.entities.add_face([[-4, -1, -0.3], [4, -1, -0.3], [4, 1, 0.3], [-4, 1, 0.3]])
    group.entities.place(slope, Geom.transform([-0.2, 0, 0], [0, 1, 0], [0, 0, 3], [0, 0, 0]))
    Product.export_proxy(group, proxy.proxy = "#{@folder}/slope.klmesh")
    { group => -1, proxy => 1 }.each { |definition, x| @model.entities.place(definition, at(x)).material = @red }
    direct, stored = picture.then { |image| [12, 19].map { image.getPixel(_1, 8).first } }
    assert_operator direct, :>, 40
    assert_in_delta direct, stored, 2
  end

  def test_the_sample_limit_of_the_command_line
    tile(@model.entities, -1, @green)
    Product.load_options(file("fine.orlopt", Assets.options(subdivs: 4)))
    coarse, fine = %w[4 64].map do |samples|
      ENV["KELO_SAMPLES"] = samples
      picture(engine: :progressive).getPixels
    end
    refute coarse == fine, "the edges are the same"
    ENV["KELO_SAMPLES"] = "many"
    assert_match(/--samples cannot be/, assert_raises(Error) { Product.render("#{@folder}/a.png") }.message)
  ensure
    ENV.delete("KELO_SAMPLES")
  end

  def test_the_progressive_engine_and_the_buckets_take_turns
    tile(@model.entities, -1, @green)
    %i[progressive buckets progressive].each { assert_equal %i[black green black black], places(picture(engine: _1)) }
  end

  def test_the_modellers_own_colours
    paint = @model.materials.add("<Paint & \"more\">")
    paint.color = [0, 255, 0]
    tile(@model.entities, -3, paint)
    assert_equal :green, places.first
  end

  def test_a_stored_material_can_be_painted
    blue = image_file("blue.png", [0, 0, 255, 255])
    painted, undone, grey, papered, clear = Array.new(5) { Product.load_material("#{@folder}/red.orlmat") }
    painted.color = [0, 255, 0]
    @model.start_operation("Paint")
    undone.color = [0, 255, 0]
    @model.commit_operation
    @model.undo
    grey.color = grey.color
    papered.texture = blue
    faces = [painted, undone, grey, papered].zip([-3, -1, 1, 3]).map { |material, x| tile(@model.entities, x, material) }
    assert_equal %i[green red grey blue], places

    clear.alpha = 0
    faces[0].material = clear
    glow = Assets.plugin("BRDFLight", "BRDF", color: COLORS[:white])
    glow += Assets.plugin("MtlSingleBRDF", "material", brdf: "/BRDFLight")
    faces[1].material = Product.load_material(file("glow.orlmat", glow)).tap { _1.color = [0, 255, 0] }
    white = Assets.parameter("texture", "acolor", "<r>1</r><g>1</g><b>1</b><a>1</a>")
    mask = Assets.asset("/mask", "texture", "TexAColor", white)
    faces[2].material = Product.load_material(file("cut.orlmat", mask + Assets.diffuse(transparency_tex: "/mask")))
    faces[3].material = Product.load_material(file("dim.orlmat", Assets.diffuse(color_tex_mult: 0.1)))
    faces.last(2).each { _1.material.texture = blue }
    assert_equal %i[black white black blue], places(picture(warnings: /no matt layer/))
  end

  def test_paint_covers_both_sides_and_keeps_the_shape
    leaf = image_file("leaf.png", *[[255, 0, 0, 0]] * 8, *[[255, 0, 0, 255]] * 8)
    both = stored_material(Stored.two_sided("Sheet", Stored.layered("Front"), Stored.layered("Back")))
    cut = AssetText.bitmap("/leaf", leaf) + Assets.diffuse(color_tex: "/leaf", use_color_tex_alpha_as_transparency: 1)
    tinted, clear = Array.new(2) { Product.load_material(file("leaf.orlmat", cut)) }
    both.color = tinted.color = [0, 255, 0]
    clear.alpha = 0
    @model.entities.add_face([[-3.8, 1, 0], [-2.2, 1, 0], [-2.2, -1, 0], [-3.8, -1, 0]]).material = both # its back
    tile(@model.entities, -1, tinted, uvs: [[0.25, 0.5]] * 4)
    tile(@model.entities, 1, tinted, uvs: [[0.75, 0.5]] * 4)
    tile(@model.entities, 3, clear, uvs: [[0.75, 0.5]] * 4)
    assert_equal %i[green black green black], places
  end

  def test_paint_on_masked_layers_and_on_one_that_is_stored_twice
    empty = image_file("empty.png", [0, 0, 0, 0])
    white = Assets.parameter("texture", "acolor", "<r>1</r><g>1</g><b>1</b><a>1</a>")
    weak = Assets.asset("/mask", "texture", "TexAColor", white) +
           Assets.diffuse(transparency_tex: "/mask", transparency_tex_mult: 0.0)
    unmasked = AssetText.bitmap("/mask", empty) + Assets.diffuse(transparency_tex: "/mask")
    twice = Assets.plugin("BRDFDiffuse", "BRDF", color: COLORS[:red]) + Assets.diffuse(color: COLORS[:blue])
    clear, pale, green = [weak, unmasked, twice].map { Product.load_material(file("a.orlmat", _1)) }
    clear.alpha, pale.alpha, green.color = 0, 0.4, [0, 255, 0]
    [clear, pale, green].zip([-3, -1, 1]) { |material, x| tile(@model.entities, x, material) }
    image = picture
    assert_equal :green, places(image)[2]
    assert_equal [0, 102, 255], [4, 12, 20].map { image.getPixel(_1, 8).last }
  end

  def test_options_may_override_all_materials
    options = Assets.options + Assets.plugin("SettingsOptions", "settings", mtl_override_on: 1,
                                                                            mtl_override_color: [0.0, 0.0, 1.0])
    Product.load_options(file("override.orlopt", options))
    [@red, nil].zip([-3, 1]) { |material, x| tile(@model.entities, x, material) }
    assert_equal %i[blue black blue black], places
  end

  def test_options_may_narrow_the_field_of_view
    camera = Assets.plugin("SettingsCamera", "settings", fov: 53.13, override_fov: 1)
    camera["name=\"override_fov\""] = "name=\"override_fov\" isUserData=\"1\""
    Product.load_options(file("near.orlopt", Assets.options + camera))
    tile(@model.entities, -1, @red)
    assert_equal %i[red red black black], places
  end

  def test_a_photo_behind_the_model_keeps_its_colours
    color = [120, 160, 200, 255]
    image_file("photo.png", color, color)
    mapping = Assets.plugin("SettingsColorMapping", "settings", affect_background: 0, gamma: 2.2, input_gamma: 2.2,
                                                                gamma_correct_ldr_textures: 1)
    mapping.gsub!(/name="(input_gamma|gamma_correct_ldr_textures)"/) { "#{$&} isUserData=\"1\"" }
    around = Assets.plugin("UVWGenEnvironment", "uvw", "/photo/UVWGenChannel") # in place of the one for faces
    sky = Assets.plugin("SettingsEnvironment", "settings", use_bg: 1, bg_tex: "/photo", use_reflect: 0)
    photo = around + AssetText.bitmap("/photo", "photo.png") + sky
    Product.load_options(file("photo.orlopt", mapping + photo + Assets.options))
    mirror = Assets.plugin("BRDFReflection", "BRDF", transparency: COLORS[:white])
    mirror += Assets.plugin("MtlSingleBRDF", "material", brdf: "/BRDFReflection")
    tile(@model.entities, -1, Product.load_material(file("mirror.orlmat", mirror)))
    %i[buckets progressive].each do |engine|
      image = picture(engine:, alpha: false)
      assert_equal [color] * 2, [[4, 8], [12, 8]].map { image.getPixel(*_1) }, engine
    end
  end

  def test_one_of_several_materials_in_a_file
    several = [["/Wood", :red], ["/wood", :green], ["/Wood", :blue]].map do |url, color|
      "<Assets>#{Assets.plugin("BRDFDiffuse", "BRDF", "#{url}/BRDFDiffuse", color: COLORS[color])}" \
        "#{Assets.plugin("MtlSingleBRDF", "material", url, brdf: "#{url}/BRDFDiffuse")}</Assets>"
    end
    path = file("several.orlmat", several.join)
    chosen = %w[Wood wood WOOD].map { Product.load_material(path, _1) }
    assert_output(nil, /Wood, wood, Wood.* only the last is loaded/) { chosen << Product.load_material(path) }
    chosen.zip([-3, -1, 1, 3]) { |material, x| tile(@model.entities, x, material) }
    assert_equal %i[red green red blue], places
  end

  def test_a_side_that_a_stored_material_loses_is_told
    sides = Stored.two_sided("Sheet", Stored.layered("Front"), Stored.layered("Back"))
    assert_output(nil, /\Awarning: "Rough" has an effect.*\n\z/) { stored_material(Stored.bump("Rough", sides)) }
  end

  def test_default_options_show_a_screen_that_glows_and_what_is_seen_over_four_mirrors
    @model.attribute_dictionary(DICTIONARY).delete_key("xml")
    colors = { "BRDFLight" => { color: COLORS[:green] }, "BRDFReflection" => { transparency: COLORS[:white] } }
    screen, mirror = colors.map do |layer, values|
      text = Assets.plugin(layer, "BRDF", **values) + Assets.plugin("MtlSingleBRDF", "material", brdf: "/#{layer}")
      Product.load_material(file("#{layer}.orlmat", text))
    end
    [@red, screen, mirror, mirror].zip([-3, -1, 1, 3]) { |material, x| tile(@model.entities, x, material) }
    # A ceiling above the camera, past whose edge the mirrors show the sky.
    @model.entities.add_face([[-5, -9, 5], [5, -9, 5], [5, 9, 5], [-5, 9, 5]]).material = mirror
    assert_equal %i[red green white], places.take(3)
  end

  def test_every_kind_of_stored_asset_renders
    stand_ins = { "SunLight" => /stands in for the sun/, "TexSky" => /for the sky/, "LightIES" => /for an IES light/,
                  "Filter" => /physical camera/, "BRDFRefraction" => /picture is black/ }
    Dir.mkdir(stored = "#{@folder}/stored")
    assert system(["#{STAGE}/../modeller/write_every_asset"] * 2, chdir: stored) # no shell reads the path
    files = Dir["#{stored}/*"]
    assert_operator files.size, :>, 40
    FileUtils.cp("#{__dir__}/../../examples/house/brick.png", "#{stored}/map.png")
    face = tile(@model.entities, -1)
    files.each do |path|
      kind, type = File.basename(path, ".*").split("_")
      face.material = path.end_with?(".orlmat") ? Product.load_material(path) : @green
      Product.load_options(path.end_with?(".orlopt") ? path : "#{@folder}/day.orlopt")
      if path.end_with?(".light")
        Product.load_options(file("night.orlopt", Assets.options(sky: false)))
        text = Quillix.convert_light(File.binread(path).bytes, type.to_i)
        light = @model.entities.add_light(text, Geom.placement(at: [-1, 0, 4.1])) # behind the camera
      end
      image = Kelo::QImage.new
      _, warnings = capture_io { image.load(Product.render("#{@folder}/a.png")) }
      assert_match(stand_ins[kind] ? /\A.*#{stand_ins[kind]}.*\n\z/ : /\A\z/, warnings, path)
      shows_background = kind == "BRDFRefraction"
      assert_equal shows_background, (10..13).sum { image.getPixel(_1, 7)[1] } < 20, path
      @model.entities.erase(light)
    end
  end

  # A red and a green one, at x = -3 and 1.
  def add_faces_of_an_old_version
    materials = [Stored.layered("Brick", Stored.diffuse(color: [1.0, 0.0, 0.0])),
                 Stored.layered("Ivy", Stored.diffuse(texture: Stored.plain_color(0.0, 1.0, 0.0)))]
    @model.attribute_dictionary(DICTIONARY)["serial_data"] =
      Stored.bytes(Stored.version(5), Stored.options, Stored.material_list(materials))
    { -3 => "Brick", 1 => "Ivy" }.map do |x, name|
      tile(@model.entities, x).tap { _1.attribute_dictionary(DICTIONARY, true)["kelo_material"] = name }
    end
  end

  def test_a_model_of_an_old_version_is_upgraded_once_and_shows_its_stored_materials
    add_faces_of_an_old_version
    UI.answers.push(IDYES, IDYES) # upgrade it, though there is no file to back up
    [/./, ""].each { |question| assert_equal %i[red black green black], places(picture(warnings: question)) }
    @model.materials["Brick"].color = [0, 0, 255]
    assert_equal %i[blue black green black], places
  end

  def test_the_upgrade_is_offered_until_it_is_done_and_again_after_an_undo
    ivy = add_faces_of_an_old_version.last
    @model.start_operation("Erase")
    @model.entities.erase(ivy)
    shown = lambda do |*answers, warnings|
      UI.answers.replace(answers)
      places(picture(warnings:))
    end
    grey = %i[grey black black black]
    assert_equal grey, shown.(IDYES, IDYES, /grey until/) # an open operation has no room for the upgrade
    @model.commit_operation
    assert_equal grey, shown.(IDNO, /grey until/)
    assert_equal %i[red black black black], shown.(IDYES, IDYES, /./)
    @model.undo
    assert_equal %i[red black green black], shown.(IDYES, IDYES, /./)
  end

  def test_stored_records_that_do_not_read
    paint = @model.materials.add("Paint")
    paint.attribute_dictionary(DICTIONARY, true).then do |stored|
      stored["kelo_material"] = [9, 9, 9, 9]
      stored["kelo_material_type"] = 1
    end
    tile(@model.entities, -3, paint)
    picture(warnings: /material Paint gives nothing to render/)
    @model.attribute_dictionary(DICTIONARY)["serial_data"] = [9, 9, 9, 9]
    assert_match(/stored in the model/, assert_raises(Error) { Product.render("#{@folder}/a.png") }.message)
  end

  def test_failures_are_ruby_errors_and_leave_the_renderer_usable
    tile(@model.entities, -3, @red)
    failures = {
      /missing.orlmat: there is no such file/ => -> { Product.load_material("#{@folder}/missing.orlmat") },
      /cannot read .*junk/ => -> { Product.load_options(file("junk.orlopt", "\1\2\3")) },
      /cannot read .*txt/ => -> { Product.load_material(file("red.txt", Assets.diffuse)) },
      /no layered material/ => -> { stored_material(Stored.multi("Multi", Stored.layered("Inner"))) },
      /use one of .png/ => -> { Product.render("#{@folder}/a.doc") },
      /cannot write/ => -> { Product.render("#{@folder}/no/a.png") },
      /no engine/ => -> { Product.render("#{@folder}/a.png", engine: :steam) },
      /image is too large/ => lambda do
        Product.load_options(file("huge.orlopt", Assets.options(width: 1_000_000, height: 1_000_000)))
        Product.render("#{@folder}/a.png")
      end,
      /main thread/ => -> { Thread.new { Product.render("#{@folder}/a.png") }.tap { _1.report_on_exception = false }.join },
      /has no faces/ => -> { Product.export_proxy(@model.define("Empty"), "#{@folder}/a.klmesh") },
      /TypeError/ => -> { Scripts.call(:poll, "too much") },
      /do not answer/ => -> { Scripts.call(:nothing) }
    }
    failures.each { |message, failure| assert_match message, assert_raises(Error, &failure).message }
    assert_raises(ArgumentError) { @model.entities.add_light(Quillix.convert_light([9] * 60, 8)) }
    Product.load_options("#{@folder}/day.orlopt")
    assert_equal 3, @model.materials.length

    broken = tile(@model.entities, 1, Product.load_material(file("sky.orlmat", Assets.options), "Sky"))
    assert_match(/material Sky/, assert_raises(Error) { Product.render("#{@folder}/a.png") }.message)
    @model.entities.erase(broken)
    assert_equal %i[red black black black], places
  end

  def test_a_render_after_an_interrupted_one
    tile(@model.entities, -3, @red)
    Product.load_options(file("long.orlopt", Assets.options(width: 4000, height: 2000, subdivs: 10)))
    interrupter = Thread.new do
      sleep 0.01 until PythonBridge.is_rendering_image && Scripts.call(:poll).positive?
      Thread.main.raise(Interrupt)
    end
    File.write("#{@folder}/long.png", "an older picture")
    _, told = capture_io { assert_raises(SystemExit) { Product.render("#{@folder}/long.png") } }
    interrupter.join
    assert_match(/\Aerror: stopped.*long.part.png\n\z/, told)
    assert Kelo::QImage.new.load("#{@folder}/long.part.png")
    assert_equal "an older picture", File.read("#{@folder}/long.png")
    Product.load_options("#{@folder}/day.orlopt")
    assert_equal %i[red black black black], places
  end

  def test_under_a_collector_that_never_rests
    tile(@model.entities, -3, @red)
    image = "#{@folder}/stress.png"
    capture_io do
      GC.stress = 1 # minor collections: the full ones would take minutes
      Product.render(image)
    ensure
      GC.stress = false
    end
    assert_equal :red, places(Kelo::QImage.new.tap { _1.load(image) }).first
  end
end
