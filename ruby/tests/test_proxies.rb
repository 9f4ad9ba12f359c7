require_relative "bridge_test"

class ProxyTest < BridgeTest
  FILE = "#{FOLDER}/bäum.klmesh".freeze
  POINTS = [[0, 0, 0], [1, 0, 0], [0, 1, 0]].freeze

  def setup
    python("from Orlith import orlutils\ndef save_proxy_klmesh(): return '#{FILE}', 4, 1, 0, 0, 0")
  end

  def lists(faces: [0, 1, 2] * 2, normals: [[0, 0, 1]] * 3, uvws: POINTS, ids: [3, 7])
    [vector_list("vertices", POINTS), int_list("faces", faces),
     normals ? vector_list("normals", normals) : Kelo::DefVectorListParam.allocate, vector_table(uvws),
     vector_table([]), ids ? int_list("face_mtlIDs", ids) : Kelo::DefIntListParam.allocate]
  end

  def mesh_file(transform = nil, **changes) = Kelo::KLMeshFile.new.tap { _1.addMesh(nil, *lists(**changes), transform) }

  def saved_and_loaded(file)
    assert_equal FILE, file.save(Kelo::KLMeshFileInfo.new)
    Kelo::KLMeshFile.new.tap { |loaded| assert_equal FILE, loaded.load(FILE) }
  end

  def preview(file)
    entities = Dizuruze.new_model.entities
    assert_equal true, saved_and_loaded(file).addPreviewMeshToEntitiesObject(entities)
    entities.map(&:points)
  end

  def test_faces_are_placed_and_wound_like_their_normals
    assert_equal [POINTS], under_stress { preview(mesh_file) }
    assert_equal [POINTS], preview(mesh_file(normals: nil, ids: nil, uvws: []))
    assert_equal [POINTS.values_at(0, 2, 1)], preview(mesh_file(normals: [[0, 0, -1]] * 3))
    mirrored_and_lowered = Geom.transform([-2, 0, 0], [0, 1, 0], [0, 0, 1], [0, 0, -5])
    assert_equal [[[0, 0, -5], [0, 1, -5], [-2, 0, -5]]], preview(mesh_file(mirrored_and_lowered))
  end

  def test_lists_that_do_not_fit_are_refused
    [{ faces: [0, 1, 3] }, { faces: [0, -1, 2] }, { normals: [[0, 0, 1]] },
     { ids: [1] }, { uvws: [[0, 0, 0]] }].each do |fault|
      assert_raises(ArgumentError, fault.inspect) { mesh_file(**fault) }
    end
    assert_raises(ArgumentError) { mesh_file.addPreviewMeshToEntitiesObject([]) }
    assert_equal false, mesh_file.addPreviewMeshToEntitiesObject(Dizuruze.new_model.entities)
  end

  def test_settings_come_from_the_script
    info = Kelo::KLMeshFileInfo.new
    assert_equal [FILE, 4], [info.getOutputPath, info.getExportMethod]
    assert_nil Kelo::KLMeshFile.new.save(info)
    assert info.setOutputPath("#{FOLDER}/no/such.klmesh")
    assert_nil mesh_file.save(info)

    many = { faces: [0, 1, 2] * 90, ids: [0] * 90 }
    assert_operator preview(mesh_file(**many)).size, :>, 80
    python("def save_proxy_klmesh(): return '#{FILE}', 0, 1, 10, 0, 1")
    assert_includes 9..10, preview(mesh_file(**many)).size

    python("def save_proxy_klmesh(): return '#{FILE}', 0, 0, 0, 0, 0")
    File.delete(FILE)
    assert_nil mesh_file.save(Kelo::KLMeshFileInfo.new)
    assert_path_exists FILE
    python("def save_proxy_klmesh(): return '#{FILE}', 4, 1, 0, 0")
    assert_equal "", Kelo::KLMeshFileInfo.new.getOutputPath
  end

  def test_loading_by_dialog
    saved_and_loaded(mesh_file)
    python(<<~PY)
      answers = ["", "#{FILE}"]
      def browse(*arguments):
          assert arguments == (None, "Choose a KLMesh...", "", "Kelo Mesh files (*.KLMesh)",
                               "", 1, "", "ImportProxyObjectDialog")
          return answers.pop()
      orlutils.BrowseForFile = browse
    PY
    assert_equal [FILE, nil, nil, nil], [nil, false, "", __FILE__].map { Kelo::KLMeshFile.new.load(_1) }
  end

  def test_material_ids
    python(<<~PY)
      made = []
      def create(kind, name):
          made.append((kind, name))
          return "" if name.endswith("ID_3") else name + "!"
      orlutils.create_material = create
      def populate_multi_material(arguments): made.append(arguments)
    PY
    file = saved_and_loaded(mesh_file(ids: [7, 3]))
    assert_equal "Tree!", file.makeDefaultMultiMaterial("Tree")
    python(<<~PY)
      assert made == [("Multi Material", "Tree"), ("Standard", "Tree!_ID_3"), ("Standard", "Tree!_ID_7"),
                      ["Tree!", {7: "Tree!_ID_7!"}, 1]], made
    PY
    pairs = [["a", 9], ["a", 3], ["b", 5], ["c", 7], [:d, 3], ["e"], nil]
    assert_equal({ "a" => 0, "c" => 1 }, under_stress { file.cleanMaterialIds(pairs) })
    assert_equal({ "x" => 1 }, file.cleanMaterialIds([["x", 1], ["y", 7]]))
    assert_equal({}, file.cleanMaterialIds(nil))
    assert_nil mesh_file(ids: nil).makeDefaultMultiMaterial("None")
  end
end
