# The modeller and its render server as processes: how they end, and what they leave behind.

require "minitest/autorun"
require "open3"
require "socket"
require "timeout"
require "tmpdir"
require_relative "assets"

class ProcessTest < Minitest::Test
  STAGE = ENV.fetch("KELO_STAGE")
  MORDAVEL = ["#{STAGE}/data/Orlith/Common/x86/vc8/Distributed Rendering/Mordavel", "Mordavel"].freeze
  SCRIPT = <<~RUBY.freeze
    KeloForDizuruZe.load_options("options.orlopt")
    entities = Dizuruze.active_model.entities
    entities.add_face([[-9, -9, 0], [9, -9, 0], [0, 9, 0]]).material = KeloForDizuruZe.load_material("red.orlmat")
    Thread.new do
      sleep 0.01 until PythonBridge.is_rendering_image
      puts "rendering"
      $stdout.flush
    end
    KeloForDizuruZe.render("out.png")
  RUBY

  def setup
    @folder = Dir.mktmpdir
    Dir.mkdir("#{@folder}/tmp")
    File.write("#{@folder}/red.orlmat", Assets.diffuse(color: [1, 0, 0]))
  end

  def teardown = FileUtils.rm_rf(@folder)

  def free_port = TCPServer.open("localhost", 0) { |server| server.addr[1] }

  def serving?(port)
    TCPSocket.open("127.0.0.1", port).close
    true
  rescue Errno::ECONNREFUSED
    false
  end

  def surroundings
    %w[TMPDIR TMP].to_h { [_1, "#{@folder}/tmp"] }.merge("XDG_CONFIG_HOME" => @folder, "XDG_RUNTIME_DIR" => @folder)
  end

  def modeller(options, environment)
    File.write("#{@folder}/options.orlopt", options)
    command = [RbConfig.ruby, "-I", STAGE, "-I", "#{STAGE}/ruby", "-r", "modeller", "-e", SCRIPT]
    Open3.popen2e(surroundings.merge(environment), *command, chdir: @folder) do |_, output, process|
      Timeout.timeout(120) { yield output, process }
    ensure
      Process.kill(:KILL, process.pid) if process.alive?
    end
  end

  def test_a_signal_amid_a_render_leaves_nothing_behind
    %w[INT TERM].each do |signal|
      port = free_port
      long = Assets.options(width: 2000, height: 1000, subdivs: 100) + Assets.plugin("SettingsDR", "settings", on: 1)
      modeller(long, "KELO_DR_PORT" => port.to_s, "KELO_DR_HOSTS" => "127.0.0.1:#{port}") do |output, process|
        assert_equal "rendering\n", output.gets
        sleep 0.01 until serving?(port)
        refute_empty Dir.children("#{@folder}/tmp")
        Process.kill(signal, process.pid)
        assert_equal Signal.list[signal], process.value.termsig, output.read
      end
      refute serving?(port)
      assert_empty Dir.children("#{@folder}/tmp") + Dir.glob("#{@folder}/out*")
    end
  end

  def test_the_server_needs_a_port
    assert_equal ["", 0], Open3.capture2e(MORDAVEL).then { |text, status| [text, status.exitstatus] }
    %w[0 65536 80x].each { assert_equal "error: use Mordavel [PORT]\n", Open3.capture2e(MORDAVEL, _1).first }
  end

  def test_the_server_takes_part_in_a_render
    port = free_port
    Open3.popen2e(surroundings, MORDAVEL, port.to_s) do |_, log, server|
      nil until (log.gets or flunk "it has ended").start_with?("serving")
      assert_match(/cannot listen/, Open3.capture2e(surroundings, MORDAVEL, port.to_s).first)
      options = Assets.options + Assets.plugin("SettingsDR", "settings", on: 1)
      modeller(options, "KELO_DR_HOSTS" => "127.0.0.1:#{port}") do |output, process|
        assert_predicate process.value, :success?, output.read
      end
      Process.kill(:TERM, server.pid)
      assert_match(/successfully set DR scene/, log.read)
      assert_predicate server.value, :success?
    ensure
      Process.kill(:KILL, server.pid) if server.alive?
    end
  end
end
