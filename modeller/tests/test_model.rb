require "minitest/autorun"
require "kelo_for_dizuruze"

class ModelTest < Minitest::Test
  TRIANGLE = [[0, 0, 0], [1, 0, 0], [0, 1, 0]].freeze

  def setup
    @model = Dizuruze.new_model
    @brick = @model.materials.add("Brick")
    @face = @model.entities.add_face(TRIANGLE)
    @face.material = @brick
    @face.attribute_dictionary("notes", true)["floor"] = 1
  end

  def state
    [@model.materials.map { |m| [m.name, m.color, m.alpha, m.texture, m.slots] }, @model.all_entities,
     @model.definitions, @face.material, @face.attribute_dictionary("notes")["floor"],
     @model.attribute_dictionary("new"), @model.camera.transform]
  end

  def change_everything
    @brick.color = [200, 0, 0]
    @brick.alpha = 0.5
    @brick.texture = "brick.png"
    @model.materials.add("Multi").slots = { 1 => @brick }
    @model.materials.remove(@brick)
    @model.entities.place(@model.define("Window")).definition.entities.add_face(TRIANGLE)
    @face.attribute_dictionary("notes").delete_key("floor")
    @model.attribute_dictionary("new", true)
    @model.camera.set([0, -1, 0], [0, 0, 0], [0, 0, 1])
    @model.entities.erase(@face)
  end

  def test_abort_and_undo_take_every_change_back
    before = state
    [%i[abort_operation], %i[commit_operation undo]].each do |ending|
      assert @model.start_operation("All")
      change_everything
      before.zip(state) { |was, is| refute_equal [was], [is] }
      ending.each { |step| assert @model.send(step) }
      assert_equal before, state
    end
  end

  def test_operations_out_of_order_are_refused
    %i[commit_operation abort_operation undo].each { |step| assert_equal false, @model.send(step) }
    @model.start_operation("First")
    assert_equal [false, false], [@model.start_operation("Second"), @model.undo]
  end

  def test_materials
    materials = @model.materials
    assert_equal %w[brick1 Brick2], [materials.add("brick").name, materials.add("Brick").name]
    assert_equal [@brick, @brick, nil, nil, nil], [0, "Brick", 3, -1, "Stone"].map { |key| materials[key] }
    materials.remove(materials["brick1"])
    assert_equal %w[BRICK1 brick3], [materials.add("BRICK").name, materials.add("brick").name]
    @brick.alpha = 1.0000000298
    assert_equal 1, @brick.alpha
    [[0.5, 0, 0], [1.0, 0.0, 0.0]].each { |shares| assert_raises(ArgumentError) { @brick.color = shares } }
    [[1, 0, 0], [0.0, 0.0, 0.0], [200.0, 1.0, 0.0]].each { |rgb| assert_equal rgb, (@brick.color = rgb; @brick.color) }
    dictionary = @brick.attribute_dictionary("d", true)
    assert_same dictionary, dictionary.send(:[]=, "key", 1)
  end

  def test_a_definition_cannot_stand_inside_itself
    outer, inner = %w[Outer Inner].map { |name| @model.define(name) }
    outer.entities.place(inner)
    [inner, outer].each { |place| assert_raises(ArgumentError) { place.entities.place(outer) } }
  end

  def test_faces_without_area
    mesh = Geom::PolygonMesh.new(4, 2)
    a, b, c, d = [*TRIANGLE, [2, 0, 0]].map { |point| mesh.add_point(point) }
    mesh.add_polygon(a, b, d)
    mesh.add_polygon(a, c, b)
    entities = @model.define("Mesh").entities
    entities.fill_from_mesh(mesh)
    assert_equal [[0, 0, -1]], entities.map(&:normal)
    assert_raises(ArgumentError) { entities.add_face(TRIANGLE.take(2)) }
  end

  def test_faces_that_would_render_wrongly_are_refused
    square = [[0, 0], [4, 0], [4, 4], [0, 4]]
    { /convex/ => [[4, 2], [2, 2], [2, 4], [0, 4], [0, 0], [4, 0]],
      /holes/ => [*square, [0, 0], [1, 1], [1, 2], [2, 2], [1, 1]],
      /area/ => [*square, [Float::NAN, 2]] }.each do |message, outline|
      assert_match message, assert_raises(ArgumentError) { @model.entities.add_face(outline.map { [*_1, 0] }) }.message
    end
  end

  def test_a_point_on_an_edge_has_no_say_in_the_normal
    slanted = Geom.compose(Geom.placement(turn: 33), Geom.transform([0.6, 0, 0.8], [0, 1, 0], [-0.8, 0, 0.6], [1, 2, 3]))
    points = [[0, 0, 0], [0.3, 0, 0], [1, 0, 0], [0, 1, 0]].map { Geom.apply(slanted, _1) }
    assert_in_delta 1, Geom.dot(slanted[8, 3], @model.entities.add_face(points).normal)
  end

  def test_a_face_keeps_its_points_when_the_script_reuses_them
    points = TRIANGLE.map(&:dup)
    face = @model.entities.add_face(points)
    points.each { _1[2] += 1 }
    assert_equal TRIANGLE, face.points
  end

  def test_names_from_a_locale_without_utf8
    name = "Zä".dup.force_encoding(Encoding::US_ASCII)
    material = @model.materials.add(name)
    material.texture = name
    proxy = @model.define("Proxy").tap { _1.proxy = name }
    assert_equal %w[Zä Zä Zä], [material.name, material.texture.filename, proxy.proxy]
  end

  def test_the_inner_transform_acts_first
    placed = Geom.compose(Geom.placement(at: [10, 0, 0], turn: 90), Geom.placement(at: [1, 0, 0], scale: 2))
    assert_equal [0, 2, 0, 10, 1, 0], placed.values_at(0..2, 12..14).map { |number| number.round(9) }
  end
end
