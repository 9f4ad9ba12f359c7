# The upgrade of old scenes, on the small modeller.

require "minitest/autorun"
require "minitest/mock"
require "tmpdir"
require "kelo_for_dizuruze"
require "Quillix"
require_relative "stored"

class TestUpgrade < Minitest::Test
  include Stored

  BACK_UP = "Unnamed_TovSR1_Upgrade_Backup.skp".freeze
  CONTENT = Random.new(1).bytes(10_000).freeze
  RED = [1.0, 0.0, 0.0].freeze

  def setup
    @folder_before = Dir.pwd
    Dir.chdir(@folder = Dir.mktmpdir)
    open_model("house.skp")
  end

  def teardown
    Dir.chdir(@folder_before)
    FileUtils.remove_entry(@folder)
  end

  def open_model(path)
    File.binwrite(path, CONTENT) unless path.empty?
    @model = Dizuruze.new_model(path)
  end

  def attributes(thing) = thing.attribute_dictionary(KeloForDizuruZe::DICTIONARY, true)
  def host(name) = @model.materials[name]

  def face(material_name)
    @model.entities.add_face([[0, 0, 0], [1, 0, 0], [0, 1, 0]]).tap { attributes(_1)["kelo_material"] = material_name }
  end

  # The answers are those to the question, to the word about the back-up, and so on. What the user was told.
  def upgrade(*materials, answers: [IDYES])
    attributes(@model)["serial_data"] = bytes(version(5), options, material_list(materials))
    UI.answers.replace(answers)
    capture_io { assert Quillix.old_deserialize(@model) }.last
  end

  def carried(name)
    stored = attributes(host(name))
    Quillix.convert_material(stored["kelo_material"], stored["kelo_material_type"])
  end

  def red?(name) = carried(name).match?(%r{<r>1</r>\s*<g>0</g>})

  # The list shows through the names that old records are given.
  def in_scene_list?(name) = urls(Quillix.convert_material(bytes(version(1), 0, 1, 0, name), 1)) != ["/#{name}"]

  def state
    [@model.materials.map { [_1, _1.color, attributes(_1)["kelo_material"]] },
     @model.entities.map { [_1.material, attributes(_1)["kelo_material"]] }]
  end

  def test_plain_materials_get_materials_of_the_modeller
    own = @model.materials.add("brick")
    faces = %w[Brick Glass glass Default_Kelo_Material].map { face(_1) }
    told = upgrade(layered("Brick", diffuse(color: [0.5, 0.25, 0.498], transparency: [0.2, 0.5, 1.5])),
                   bump("Glass", layered("Inner")), layered("default_kelo_material"))

    assert_includes told, "We have backed up this file to '#{BACK_UP}' in case"
    assert_equal CONTENT, File.binread(BACK_UP)
    assert_equal [own, host("Brick1"), host("Glass")], @model.materials.to_a
    assert_equal [host("Brick1"), host("Glass"), nil, nil], faces.map(&:material)
    assert_empty faces.filter_map { attributes(_1)["kelo_material"] }
    assert_equal [128, 64, 127], host("Brick1").color
    assert_in_delta 0.43333335, host("Brick1").alpha, 1e-7
    assert_equal ["Glass", 3], %w[kelo_material_name kelo_material_type].map { attributes(host("Glass"))[_1] }
    assert_equal 4096, attributes(host("Glass"))["kelo_material"].size
    assert_equal "/Brick1", urls(carried("Brick1")).last
    assert @model.undo
    assert_equal [own], @model.materials.to_a
  end

  def test_the_modeller_shows_what_it_can_of_the_texture
    green = plain_color(0.0, 1.0, 0.0)
    cases = { "Image" => [bitmap("a.png"), "a.png", [128, 128, 128]],
              "Tinted" => [blend(bitmap("b.png"), green), "b.png", [0, 255, 0]],
              "Turned" => [blend(green, bitmap("c.png")), "c.png", [0, 255, 0]],
              "Half" => [blend(bitmap("d.png"), nil), nil, [255, 0, 0]],
              "Other" => [green, nil, [255, 0, 0]] }
    upgrade(*cases.map { |name, (texture)| layered(name, diffuse(color: RED, texture:)) })
    cases.each { |name, (_, *shown)| assert_equal shown, [host(name).texture&.filename, host(name).color], name }
  end

  def test_a_texture_of_the_same_name_stays
    materials = @model.materials
    materials.define_singleton_method(:add) { |name| super(name).tap { _1.texture = "/moved/wood.jpg" } }
    upgrade(*{ "A" => "C:\\maps\\Wood.JPG", "B" => "C:WOOD.jpg", "C" => "oak.jpg" }.map do |name, file|
      layered(name, diffuse(texture: bitmap(file)))
    end, layered("D"))
    assert_equal ["/moved/wood.jpg", "/moved/wood.jpg", "oak.jpg", nil], materials.map { _1.texture&.filename }
  end

  def test_linked_materials_move_onto_what_they_stood_for
    wood, stone = %w[Wood Stone].map { @model.materials.add(_1) }
    faces = %w[ALink Rough Wood User].map { face(_1) }
    upgrade(linked("ALink", "Wood", layered("L", diffuse(color: RED)), uuid: "U"),
            bump("Rough", linked("Inner", "Stone", layered("L"))), layered("Wood"), bump("User", reference("U")))

    assert_equal [wood, stone, host("Wood1"), host("User")], faces.map(&:material)
    assert_equal [true, false, true], %w[Wood Wood1 User].map { red?(_1) }
    assert_equal [128, 128, 128], wood.color
    assert_equal [255, 0, 0], host("User").color
    assert_equal "1", value(carried("Stone"), "bump_on")
    refute in_scene_list?("ALink")
  end

  def test_many_references_and_long_chains_of_them_are_kept
    chain = (1..30).map { |i| bump("C#{i}", reference("U#{i - 1}"), uuid: "U#{i}") }
    upgrade(layered("C0", diffuse(color: RED), uuid: "U0"), *chain, multi("Many", *[reference("U30")] * 300))
    assert_equal 32, @model.materials.length
    assert red?("C30")
    assert_equal 300, attributes(host("Many"))["kelo_material"].pack("C*").scan("C0").size
  end

  def test_no_linked_material_loses_its_layers
    wood = @model.materials.add("Wood")
    faces = %w[A B C Orphan Pair].map { face(_1) }
    red = layered("L", diffuse(color: RED))
    pair = two_sided("Pair", linked("F", "Wood", red), linked("G", "Wood", red))
    upgrade(linked("A", "Wood", layered("L")), linked("B", "Wood", layered("L")), linked("C", "Wood", red),
            linked("Orphan", "Gone", red), pair)

    assert_equal [wood, wood, wood, host("Orphan"), host("Pair")], faces.map(&:material)
    assert_equal({ "Wood" => false, "Orphan" => true, "Pair" => true, "C" => true },
                 @model.materials.to_h { [_1.name, red?(_1.name)] })

    before = faces.map(&:material)
    upgrade(linked("Orphan", "Gone", red))
    assert_equal before, faces.map(&:material), "a second upgrade has deleted what the first one made"
  end

  def test_entities_find_materials_whose_names_change_in_reading
    stone = @model.materials.add("Stone")
    faces = ["Wall1", "Wall2", "Old Brick", "Link"].map { face(_1) }
    upgrade(first_layered("Wall1", diffuse(color: RED)), first_layered("Wall2"), first_layered("Old Brick"),
            linked("Link", "Stone", first_layered("Inner")))
    assert_equal [host("Wall"), host("Wall1"), host("Old_Brick"), stone], faces.map(&:material)
    assert red?("Wall")
  end

  def test_a_scene_without_materials_gets_none_of_the_model_before
    upgrade(layered("Brick"), answers: [IDNO])
    open_model("other.skp")
    attributes(@model)["serial_data"] = bytes(version(1), options)
    UI.answers.replace([IDYES])
    assert_output(nil, /backed up/) { Quillix.old_deserialize(@model) }
    assert_empty @model.materials.to_a
  end

  def test_only_a_stand_in_for_a_link_is_deleted
    { "Wood" => "Wood", "Stand-in" => "Link", "Stone" => nil }.each do |name, carries|
      attributes(@model.materials.add(name))["kelo_material_name"] = carries
    end
    told = KeloForDizuruZe.stub(:convert_material, nil) do
      upgrade(linked("wood", "Wood", layered("L")), linked("LINK", "Stone", layered("L")))
    end
    assert_equal %w[Wood Stone], @model.materials.map(&:name)
    assert_equal 2, told.scan("failed to convert DizuruZe material").size
  end

  def test_materials_that_refer_to_another_are_shown_anew_once
    shown = []
    KeloForDizuruZe.stub(:evaluate_material, ->(material) { shown << material&.name }) do
      upgrade(bump("A", reference("Z")), layered("Z", uuid: "Z"), bump("Ring", reference("R"), uuid: "R"))
    end
    assert_equal %w[A Z A A], shown
    assert host("Ring")
  end

  def test_no_back_up_is_overwritten
    open_model(BACK_UP)
    File.write("Unnamed_TovSR1_Upgrade_Backup1.skp", "another model")
    assert_includes upgrade, "'Unnamed_TovSR1_Upgrade_Backup2.skp'"
    assert_equal [CONTENT, "another model", CONTENT], Dir["Unnamed*"].map { File.binread(_1) }
  end

  def test_without_a_back_up_the_user_decides
    with_full_disk do
      assert_includes upgrade(layered("A"), answers: [IDYES, IDNO]), "We were unable to back up"
    end
    assert_equal ["house.skp"], Dir["*"]
    upgrade(layered("A"), answers: [IDNO])
    UI.stub(:messagebox, ->(*) { raise "no window" }) { upgrade(layered("A")) }
    assert_equal [["house.skp"], 0], [Dir["*"], @model.materials.length]

    open_model("")
    assert_includes upgrade(layered("A"), answers: [IDYES, IDYES]), "We were unable to back up"
    assert host("A")
  end

  def with_full_disk
    limits = Process.getrlimit(:FSIZE)
    handler = trap("XFSZ", "IGNORE")
    Process.setrlimit(:FSIZE, CONTENT.size / 2, limits.last)
    yield
  ensure
    Process.setrlimit(:FSIZE, *limits)
    trap("XFSZ", handler)
  end

  # The block breaks something late in the upgrade, and runs it.
  def assert_taken_back
    open_model("house.skp")
    %w[Wood Brick].each { @model.materials.add(_1) }
    faces = %w[Link Brick].map { face(_1) }
    before = state
    yield faces.last, -> { upgrade(linked("Link", "Wood", layered("L")), layered("Brick"), layered("Last")) }
    assert_equal before, state
    assert_equal [true, true, false], %w[Link Brick Wood].map { in_scene_list?(_1) }
    refute @model.abort_operation, "the operation is still open"
  end

  def test_an_error_half_way_takes_everything_back
    assert_taken_back { |_, run| @model.stub(:start_operation, false) { assert_match "Failed to start", run.call } }
    assert_taken_back { |_, run| @model.stub(:commit_operation, false) { assert_match "Failed to commit", run.call } }
    assert_taken_back { |last, run| last.stub(:material=, ->(_) { raise "locked" }) { run.call } }
    assert_taken_back { |_, run| @model.materials.stub(:length, nil) { @model.materials.stub(:add, nil) { run.call } } }
    assert_taken_back { |_, run| KeloForDizuruZe.stub(:grab_all_entities, -> { raise "lost" }) { run.call } }
    assert_taken_back do |last, run|
      attributes(last).stub(:[], 5) { assert_match "no implicit conversion", run.call }
    end
  end

  def test_other_exits_take_everything_back_and_go_on
    leaving = ->(way, &run) { KeloForDizuruZe.stub(:evaluate_material, ->(_) { way.call }, &run) }
    [Interrupt, SystemExit].each do |exit|
      assert_taken_back { |_, run| assert_raises(exit) { leaving.call(-> { raise exit }) { run.call } } }
    end
    assert_taken_back { |_, run| assert_equal 7, catch(:out) { leaving.call(-> { throw :out, 7 }) { run.call } } }
  end

  def test_the_collector_harms_nothing
    wood = @model.materials.add("Wood")
    faces = %w[Link Brick].map { face(_1) }
    attributes(@model)["serial_data"] =
      bytes(version(2), options, material_list([linked("Link", "Wood", layered("L")), layered("Brick")]))
    UI.answers.replace([IDYES])
    compacting = -> { GC.compact && @model.all_entities }
    capture_io do
      KeloForDizuruZe.stub(:grab_all_entities, compacting) do
        GC.stress = true
        Quillix.old_deserialize(@model)
      ensure
        GC.stress = false
      end
    end
    assert_equal [wood, host("Brick")], faces.map(&:material)
  end
end
