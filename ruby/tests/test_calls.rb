# Calls between Ruby and Python, and what Ruby does to the scripts' renderer.

require_relative "bridge_test"
require "json"

PythonBridge.load_file("init")

class CallsTest < BridgeTest
  def test_there_and_back_again
    python(<<~PY)
      def echo(l): return "/".join(l) + ";" + ToRuby.send_direct_message("back", l)
      def boom(l): raise ValueError("boom")
      def leave(l): sys.exit(1)
      def number(l): return 5
      def raw(l): return "ä".encode()
    PY
    with_reply(:back, ->(texts) { texts.reverse.join(",") }) do
      %w[boom leave number none].each do |name|
        assert_equal "", PythonBridge.direct_send(name, [])
        assert_equal "1/a/ü;ü,a,1", under_stress { PythonBridge.direct_send("echo", [1, :a, BasicObject.new, "ü"]) }
      end
      [nil, "text", Class.new(Array).new([1])].each { assert_equal ";", PythonBridge.direct_send("echo", _1) }
    end
    assert_equal "ä", PythonBridge.direct_send("raw", [])
    python("assert 'ValueError: boom' in sys.stderr.getvalue() and \"called 'none'\" in sys.stderr.getvalue()")
  end

  def test_what_python_can_pass_to_ruby
    with_reply(:show, ->(texts) { texts }) do
      python(<<~PY)
        send = ToRuby.send_direct_message
        assert send("show", ("a", b"b", 5, None)) == '["a", "b", "", ""]'
        assert send(b"show") == send("show", {"a": 1}) == "[]"
        assert send("missing") == ""
        for function, arguments in [(send, [5]), (send, []), (ToRuby.send, [5]), (ToRuby.send_error, []),
                                    (ToRuby.get_win_proc, []), (ToRuby.set_win_proc, [1]), (ToRuby.get_win_icon, ["a"]),
                                    (ToRuby.set_win_icon, [1]), (ToRuby.init_spawner, [1, 2])]:
            raises(TypeError, function, *arguments)
        assert raises(TypeError, ToRuby.add_read_handler, 5) == "parameter must be callable"
      PY
    end
  end

  def test_read_handlers
    python("ToRuby.add_read_handler(str.lower); ToRuby.add_read_handler(lambda text: text.upper() * ToRuby.send(text))")
    heard = []
    with_reply(:listen, ->(text) { heard << text }) do
      assert_equal "FIRST", PythonBridge.send("first")
      PythonBridge.set_read_handler("listen")
      assert_equal "É", PythonBridge.send("é")
    end
    assert_equal ["é"], heard
  end

  def test_ruby_failures_do_not_pass_through_python
    python("def ask(l):\n global after; after = ToRuby.send_direct_message('fail') + 'went on'; return after")
    with_reply(:fail, ->(_) { raise "lost" }) { assert_equal "went on", PythonBridge.direct_send("ask", []) }
    with_reply(:fail, ->(_) { throw :out }) do
      assert_equal "went on", catch(:out) { PythonBridge.direct_send("ask", []) }
    end
    python("after = None")
    with_reply(:fail, ->(_) { raise Interrupt }) { assert_raises(Interrupt) { PythonBridge.direct_send("ask", []) } }
    python("assert after == 'went on'")
  end

  def test_threads
    python(<<~PY)
      import concurrent.futures
      with concurrent.futures.ThreadPoolExecutor() as pool:
          pool.submit(raises, RuntimeError, ToRuby.send, "from afar").result()
      def inner(l): return "inner"
    PY
    with_reply(:wait, ->(_) { Thread.new { PythonBridge.direct_send("inner", []) }.value }) do
      python("assert ToRuby.send_direct_message('wait') == 'inner'")
    end
  end

  def test_output_is_collected_and_bounded
    python("for _ in range(5000): print('x' * 1000)")
    PythonBridge.send_error("'\"); last ä")
    python(<<~'PY')
      collected = sys.stdout.getvalue()
      assert 1e6 < len(collected) < 2.2e6 and collected.endswith("x\n'\"); last ä\n")
    PY
  end

  def test_messages_and_modules
    missing = "Kelo for Dizuruze was not able load, because it could not locate all dependent files\n"
    ["nowhere", "os; x = 1", ""].each { |name| assert_output(missing, missing) { PythonBridge.load_file(name) } }
    assert_output("\"\#{1}\n", "\"\#{1}\n") { python("assert ToRuby.send_error('\"\#{1}') == 1") }
    assert_silent { PythonBridge.load_file("xml.dom") }
    python("assert sys.modules['__main__'].xml.dom")
  end

  def test_folders_and_version
    assert_equal "#{STAGE}//keloplugins", PythonBridge.keloplugin_path
    assert_match(/\A\d+\.\d+\.\d+ \(\w+\)\z/, PythonBridge.get_build_version)
    python(<<~PY)
      home = "#{HOME}"
      assert sys.path == [home, home + "/lib", home + "/DLLs", home + "/lib/site-packages", "#{STAGE}/", "."], sys.path
      assert ToRuby.main_folder() == "#{STAGE}//" and ToRuby.get_common_appdata() == "#{FOLDER}"
      assert ToRuby.get_site_packages_folder() == home + "/Lib/site-packages"
      assert ToRuby.get_build_version() == "#{PythonBridge.get_build_version}"
      assert ToRuby.dizuruze_window_id() == ToRuby.get_app_icon() == ToRuby.get_win_icon(1) == 0
    PY
  end

  def test_small_functions
    [[:float_to_hex, 0.1, "3dcccccd"], [:float_to_hex, -2, "c0000000"], [:int_to_hex, 255, "000000ff"],
     [:int_to_hex, -1, "ffffffff"], [:strip_invalid_chars, "aä\ncd", "aä"], [:strip_invalid_chars, "\x7fa", ""],
     [:strip_invalid_chars, nil, false], [:DoesFileExist, __FILE__, 1], [:DoesFileExist, "", nil],
     [:DoesFileExist, false, nil], [:DoesFileExist, "/nowhere", nil], [:send, nil, nil], [:send_error, nil, nil],
     [:set_read_handler, nil, false], [:load_file, nil, false]].each do |name, argument, expected|
      assert_equal [name, expected], [name, PythonBridge.__send__(name, argument)]
    end
    assert_nil PythonBridge.direct_send(nil, [])
    %i[send send_error set_read_handler load_file float_to_hex int_to_hex strip_invalid_chars DoesFileExist
       init_renderer].each { |name| assert_raises(TypeError) { PythonBridge.__send__(name, []) } }
    assert_raises(RangeError) { PythonBridge.int_to_hex(2**32) }
    assert_equal "a", KeloForDizuruZe::StringIO.new("a").read
  end
end

class RenderControlTest < BridgeTest
  SCENE = "#{FOLDER}/scene.klscene".freeze
  WALL = [[-1e3, -1e3, -5], [1e3, -1e3, -5], [0, 1e3, -5]].freeze

  def setup
    python(<<~PY)
      import PyKelo
      from PyKelo import KUtils
      from Orlith import orlutils
      from Orlith.kelorender import KeloArchiveRenderer as scripts

      class Log(PyKelo.SimplifiedProgressCallback):
          def WriteLine(self, text): pass

      def init_renderer(folders):
          global renderer
          renderer = scripts.kelo_renderer = PyKelo.BasicKeloRenderer()
          for library in ["kelo_GeomStaticMesh.so", "kelo_OrlithNode.so", "../../test_plugins/host_test_plugins.so"]:
              assert renderer.load_library(folders[0] + "/" + library)
          renderer.setup_kfb(None)
          renderer.set_progress_callback(Log())

      def start(microseconds):
          renderer.new_plugin("TestImage", "/image")
          paint, node = renderer.new_plugin("TestPaint", "/paint"), renderer.new_plugin("OrlithNode", "/node")
          renderer.set_plugin_parameter(paint, KUtils.DefIntParam("microseconds", microseconds), False)
          renderer.set_plugin_parameter(node, KUtils.DefPluginParam("material", paint), False)
          renderer.set_plugin_parameter(node, KUtils.DefPluginParam("geometry", renderer.find_plugin("/wall")), False)
          renderer.render()
    PY
    PythonBridge.init_renderer(PythonBridge.keloplugin_path)
  end

  def teardown
    python("scripts.kelo_renderer = renderer = None; scripts.rt_rendering = False")
    FileUtils.rm_f(SCENE)
  end

  def wall_lists
    [vector_list("vertices", WALL), int_list("faces", [0, 1, 2]), vector_list("normals", [[0, 0, 1]] * 3),
     vector_table([[1, 2, 3]] * 3), vector_table([[4, 5, 6]] * 3), int_list("face_mtlIDs", [7])]
  end

  def start(microseconds)
    Kelo.createMesh("/wall", *wall_lists, false)
    python("start(#{microseconds})")
  end

  def pump_until
    deadline = Time.now + 60
    until yield
      flunk "it takes too long" if Time.now > deadline
      PythonBridge.pump_message
      sleep 0.002
    end
  end

  def render
    ended = false
    python("renderer.set_render_finished_callback(lambda: ToRuby.send_direct_message('ended'))")
    with_reply(:ended, ->(_) { ended = true }) do
      start(0)
      pump_until { ended }
    end
  end

  def exported(name)
    python("assert renderer.export_to_klscene('#{SCENE}')")
    JSON.parse(File.read(SCENE))["plugins"].find { |plugin| plugin["name"] == name }&.fetch("params")
  end

  def test_without_a_renderer_nothing_happens
    ["scripts.kelo_renderer = None", "scripts.kelo_renderer = 'other'", "del scripts.kelo_renderer"].each do |state|
      python(state)
      %i[is_rendering_image was_render_cancelled is_rt_active].each { assert_equal false, PythonBridge.__send__(_1) }
      assert_equal false, PythonBridge.set_export_klscene(false)
      lists = wall_lists
      assert_equal [nil] * 3, [PythonBridge.cancel_render, PythonBridge.set_rt_params(1, 2, 3, nil, false),
                               Kelo.createMesh("/wall", *lists, true)]
      assert_nil lists.first.appendVector(0, 0, 0), "the list is still the script's"
      python("assert ToRuby.init_spawner(1, 1, 0) is None")
    end
  end

  def test_watching_and_cancelling
    start(20_000)
    pump_until { PythonBridge.is_rendering_image }
    { "True" => true, "2**70" => true, "0" => false, "'yes'" => false }.each do |flag, active|
      python("scripts.rt_rendering = #{flag}")
      assert_equal active, PythonBridge.is_rt_active
    end
    python("scripts.rt_rendering = True")
    refute PythonBridge.was_render_cancelled
    assert_raises(RuntimeError) { Kelo.createMesh("/late", *wall_lists, false) }
    python("raises(RuntimeError, ToRuby.init_spawner, 0, 1, 0)")
    PythonBridge.cancel_render
    assert_equal [false, false, true],
                 %i[is_rendering_image is_rt_active was_render_cancelled].map { PythonBridge.__send__(_1) }
    render
    refute PythonBridge.was_render_cancelled
  end

  def test_a_thread_may_wait_for_the_main_one
    python("def close(l): renderer.setup_progress_window(None); renderer.cleanup_progress_window(); return 'closed'")
    thread = Thread.new { PythonBridge.direct_send("close", []) }
    PythonBridge.pump_message until thread.join(0.01)
    assert_equal "closed", thread.value
  end

  def test_choosing_where_the_scene_is_exported
    python(<<~PY)
      answers = ["", "#{SCENE}"]
      def browse(*arguments):
          assert arguments == (None, "Choose where to save klscene", "", "klscene files (*.klscene)",
                               "", 0, "", "klscene")
          return answers.pop()
      orlutils.BrowseForFile = browse
    PY
    assert_equal [true, false], Array.new(2) { PythonBridge.set_export_klscene(true) }
    render
    assert_equal 1, File.delete(SCENE)
    assert PythonBridge.set_export_klscene(1)
    render
    refute_path_exists SCENE
  end

  def test_preparing_the_interactive_engine
    python("renderer.setup_rt_engine(None); ToRuby.init_spawner(0, 3, 0); assert renderer.rt_engine_mode() == 3")
  end

  def test_a_mesh_takes_its_lists
    vertices, faces, normals, uvw1, uvw2, ids = lists = wall_lists
    vertices.setVector(1, 1, 2, 3)
    vertices.setVector(9, 4, 5, 6)
    faces.releaseOwnership
    ids.setCount(2)
    ids.setInt(1, 8)
    ids.setInt(-1, 9)
    uvw2.setCount(2)
    uvw2.setVector(1, 7, 8, 9)
    Kelo.createMesh("/mesh", *lists, nil)
    assert_refused("invalid self") { normals.appendVector(0, 0, 0) }
    assert_refused("invalid self") { Kelo.createMesh("/again", *lists, nil) }
    uvw1.setVector(0, 0, 0, 0)
    mesh = exported("/mesh")
    assert_in_delta 1e-6, mesh.delete("weld_threshold"), 1e-13
    assert_equal({ "vertices" => [*WALL[0], 1, 2, 3, *WALL[2], 4, 5, 6], "faces" => [0, 1, 2],
                   "normals" => [0, 0, 1] * 3, "face_mtlIDs" => [7, 8, 9], "dynamic_geometry" => 1,
                   "map_channels" => [{ "channel" => 1, "vertices" => [1, 2, 3] * 3, "faces" => [0, 1, 2] },
                                      { "channel" => 2, "vertices" => [4, 5, 6, 7, 8, 9], "faces" => [0, 1, 2] }] },
                 mesh)
  end
end
