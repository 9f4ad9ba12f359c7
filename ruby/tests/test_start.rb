# Starts that fail, and the spawner's life: each in a process of its own.

require "minitest/autorun"
require "open3"
require_relative "home"

class StartTest < Minitest::Test
  def setup
    @data = Dir.mktmpdir
    @home = make_python_home(@data)
    @spawner_folder = "#{File.dirname(@home)}/Distributed Rendering"
  end

  def teardown = FileUtils.rm_rf(@data)

  def ruby(script, environment = {})
    Open3.capture3({ "KELO_DATA_PATH" => @data, "KELO_TRACE" => "/dev/stderr", **environment },
                   RbConfig.ruby, "-I", STAGE, "-rTessaly", "-e", script)
  end

  EVERYTHING = <<~RUBY.freeze
    PythonBridge.init_renderer("")
    PythonBridge.send_error("")
    PythonBridge.pump_message
    PythonBridge.cancel_render
    p [PythonBridge.direct_send("run", [""]), PythonBridge.send(""),
       PythonBridge.is_rendering_image, Kelo.launchDRSpawner]
  RUBY
  NOTHING = %(["", "", false, false]\n).freeze

  def test_broken_callbacks_are_traced_and_leave_the_modules
    File.write("#{@home}/pyCallbacks.py", "raise ValueError('broken')")
    output, trace, status = ruby(EVERYTHING)
    assert_equal [NOTHING, true], [output, status.success?]
    assert_match(/Traceback.*ValueError: broken\n\r\n/m, trace)
  end

  def test_without_a_home
    output, _, status = ruby(EVERYTHING, "KELO_DATA_PATH" => "/nowhere")
    assert_equal [NOTHING, true], [output, status.success?]
  end

  def test_a_renderer_that_does_not_start_ends_python
    File.write("#{@home}/PyKelo.py", "def init_kelo(text): return False")
    nested = "def KeloForDizuruZe.start(_) = PythonBridge.load_file('init')
              PythonBridge.direct_send('run', ['ToRuby.send_direct_message(\"start\")'])"
    ["PythonBridge.load_file('init')", nested].each do |start|
      output, _, status = ruby("#{start}; PythonBridge.load_file('nowhere'); #{EVERYTHING}")
      assert_equal [NOTHING, true], [output, status.success?]
    end
  end

  def test_the_environment_has_no_say
    File.write("#{@data}/ä", "")
    script = %(print PythonBridge.direct_send("run", ["import zlib, _decimal; open('#{@data}/\\u00e4').close()"]))
    assert_equal "done", ruby(script, "PYTHONHOME" => "/nowhere", "LC_ALL" => "C").first
  end

  # It notes each start in its own folder, and waits to be killed.
  def test_the_spawner_lives_no_longer_than_the_modeller
    FileUtils.mkdir(@spawner_folder)
    File.mkfifo("#{@spawner_folder}/never")
    File.write("#{@spawner_folder}/Mordavel", "#!/bin/sh\necho $$ >> started\nread line < never\n", perm: 0o755)
    started = "#{@spawner_folder}/started"
    output, trace, status = ruby(<<~RUBY)
      def started(count)
        sleep 0.01 until File.exist?("#{started}") && File.readlines("#{started}").size == count
        File.readlines("#{started}").last.to_i
      end
      PythonBridge.load_file("init")
      Process.kill(:KILL, first = started(1))
      sleep 0.01 until File.read("/proc/\#{first}/stat").split[2] == "Z"
      raise unless Kelo.launchDRSpawner && started(2) && Kelo.launchDRSpawner
      raise unless system(RbConfig.ruby, "-I#{STAGE}", "-rTessaly", "-e", "exit Kelo.launchDRSpawner")
      Process.kill(0, started(2))
      PythonBridge.direct_send("run", ["ToRuby.kill_spawner(); ToRuby.kill_spawner()"])
      raise unless Kelo.launchDRSpawner && started(3)
      PythonBridge.direct_send("run", ["import atexit, os; atexit.register(os.write, 1, b'tidied')"])
      Process.kill(:TERM, Process.pid)
      sleep
    RUBY
    assert_equal ["tidied", Signal.list["TERM"]], [output, status.termsig], trace
    assert_equal [false] * 3, File.readlines(started, chomp: true).map { |id| File.exist?("/proc/#{id}") }
  end
end
