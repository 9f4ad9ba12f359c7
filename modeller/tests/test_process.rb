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
  LONG = Assets.options(width: 4000, height: 2000, subdivs: 10).freeze
  WITH_SERVERS = Assets.plugin("SettingsDR", "settings", on: 1).freeze
  SCRIPT = <<~RUBY.freeze
    KeloForDizuruZe.load_options("options.orlopt")
    entities = Dizuruze.active_model.entities
    entities.add_face([[-9, -9, 0], [9, -9, 0], [0, 9, 0]]).material = KeloForDizuruZe.load_material("red.orlmat")
    $stdout.sync = true
    trap("USR1") { PythonBridge.load_file("close_window") }
    Thread.new do
      sleep 0.01 until PythonBridge.is_rendering_image
      sleep 0.01 until ENV["KELO_WINDOW"] || KeloForDizuruZe::Scripts.call(:poll).positive? # a window has its own count
      puts "rendering"
    end
    KeloForDizuruZe.render("out.png")
  RUBY

  def setup
    @folder = Dir.mktmpdir
    Dir.mkdir("#{@folder}/tmp")
    File.write("#{@folder}/red.orlmat", Assets.diffuse(color: [1, 0, 0]))
  end

  def teardown = FileUtils.rm_rf(@folder)

  # A server may listen on it. The system gives it to nobody else until the test ends.
  def free_port
    (@bound ||= []) << Socket.new(:INET, :STREAM)
    @bound.last.setsockopt(:SOCKET, :REUSEADDR, true)
    @bound.last.bind(Addrinfo.tcp("127.0.0.1", 0))
    @bound.last.local_address.ip_port
  end

  def serving?(port)
    TCPSocket.open("127.0.0.1", port).close
    true
  rescue Errno::ECONNREFUSED
    false
  end

  def surroundings
    %w[TMPDIR TMP].to_h { [_1, "#{@folder}/tmp"] }.merge("XDG_CONFIG_HOME" => @folder, "XDG_RUNTIME_DIR" => @folder)
  end

  def command(script) = [RbConfig.ruby, "-I", STAGE, "-I", "#{STAGE}/ruby", "-r", "modeller", "-e", script]

  def modeller(options, environment)
    File.write("#{@folder}/options.orlopt", options)
    Open3.popen2e(surroundings.merge(environment), *command(SCRIPT), chdir: @folder) do |_, output, process|
      Timeout.timeout(120) { yield output, process }
    ensure
      Process.kill(:KILL, process.pid) if process.alive?
    end
  end

  def read_until(output, pattern)
    said = +""
    said << (output.gets or flunk "it has ended: #{said}") until said.match?(pattern)
  end

  def with_display
    IO.popen(%w[Xvfb -displayfd 1 -nolisten tcp -noreset], err: File::NULL) do |server|
      yield ":#{server.gets.chomp}"
    ensure
      Process.kill(:TERM, server.pid)
    end
  end

  def test_a_signal_amid_a_render_leaves_no_more_than_a_part_of_the_image
    part = "error: stopped: the part that was rendered is in #{@folder}/out.part.png\n"
    { "TERM" => [15, nil, "", []], "INT" => [nil, 1, part, ["out.part.png"]] }.each do |signal, ending|
      port = free_port
      modeller(LONG + WITH_SERVERS, "KELO_DR_PORT" => port.to_s, "KELO_DR_HOSTS" => "127.0.0.1:#{port}") do |output, process|
        read_until(output, /rendering/)
        sleep 0.01 until serving?(port)
        refute_empty Dir.children("#{@folder}/tmp")
        Process.kill(signal, process.pid)
        status = process.value
        left = Dir.children("#{@folder}/tmp") + Dir.glob("out*", base: @folder)
        assert_equal ending, [status.termsig, status.exitstatus, output.read, left]
      end
      refute serving?(port)
    end
  end

  def test_ctrl_c_ends_a_script_with_one_line_before_it_renders
    File.write("#{@folder}/early.rb", <<~RUBY) # while "require" looks for a file, it holds a lock
      File.singleton_class.prepend(Module.new do
        def file?(path) = super.tap { Process.kill(:INT, $$) if path.end_with?("/json.rb") }
      end)
    RUBY
    { "while the modeller starts" => ["-r", "#{@folder}/early.rb"], "while a model is built" => [] }.each do |moment, first|
      ruby, *others = command("($log = File.new('log', 'w')).write('kept'); puts 'building'; $stdout.flush; sleep 60")
      Open3.popen2e(surroundings, ruby, *first, *others, chdir: @folder) do |_, output, process|
        if first.empty?
          read_until(output, /building/)
          Process.kill(:INT, process.pid)
        end
        assert_equal ["error: stopped\n", 1], [output.read.delete_prefix("building\n"), process.value.exitstatus], moment
        assert_empty Dir.children("#{@folder}/tmp")
      end
    end
    assert_equal "kept", File.read("#{@folder}/log")
    ruby, *others = command("puts 'built'")
    in_background = ["sh", "-c", "trap '' INT; exec \"$@\"", "sh"] # so a shell's script starts what ends with &
    said, = Open3.capture2e(surroundings, *in_background, ruby, "-r", "#{@folder}/early.rb", *others)
    assert_equal "built\n", said
  end

  def test_names_are_utf8_whatever_the_locale_is
    folder = "#{@folder}/Gärten".tap { Dir.mkdir(_1) }
    File.write("#{folder}/röt.orlmat", Assets.diffuse(color: [1, 0, 0]))
    File.write("#{folder}/a.rb", "KeloForDizuruZe.load_material('röt.orlmat')")
    said, status = Open3.capture2e(surroundings.merge("LC_ALL" => "C"), *command("")[..-3], "a.rb", chdir: folder)
    assert_equal ["", true], [said, status.success?]
  end

  def test_a_script_that_makes_no_picture_says_what_it_lacks
    said, status = Open3.capture2e(surroundings, *command("Dizuruze.active_model"), "out.png")
    assert_match(/\Awarning: there is no picture.*KeloForDizuruZe.render\n\z/, said)
    assert_predicate status, :success?
  end

  def test_the_server_does_not_outlive_a_modeller_that_is_killed
    port = free_port
    modeller(LONG, "KELO_DR_PORT" => port.to_s) do |_, process|
      sleep 0.01 until serving?(port)
      Process.kill(:KILL, process.pid)
      sleep 0.01 while serving?(port)
    end
  end

  def test_the_window_stays_until_it_is_closed_and_closing_it_stops_a_render
    File.write("#{@folder}/close_window.py", <<~PY)
      import ToRuby, pyCallbacks
      renderer = pyCallbacks.product.kelo_renderer
      known = ToRuby.dizuruze_window_id() in (int(renderer.kfb_handle()), int(renderer.progress_handle()))
      ToRuby.send_error("found" if known else "lost")
      renderer.show_kfb(False)
    PY
    with_display do |display|
      [[LONG, /rendering/, /^found.*^stopped/m, false], [Assets.options, /out.png after/, /^found/, true]].each do |run|
        options, moment, ending, is_complete = run
        modeller(options, "KELO_WINDOW" => "1", "DISPLAY" => display, "QT_QPA_PLATFORM" => "xcb") do |output, process|
          read_until(output, moment)
          Process.kill(:USR1, process.pid)
          assert_match ending, output.read
          assert_equal [true, is_complete], [process.value.success?, File.exist?("#{@folder}/out.png")]
        end
      end
    end
  end

  def test_the_server_needs_a_port
    assert_equal ["", 0], Open3.capture2e(MORDAVEL).then { |text, status| [text, status.exitstatus] }
    %w[0 65536 80x].each { assert_equal "error: use Mordavel [PORT]\n", Open3.capture2e(MORDAVEL, _1).first }
  end

  def test_the_server_needs_a_folder_for_the_files_that_it_is_sent
    too_long_for_a_folder_in_it = @folder.ljust(4090, "/.")
    Open3.popen2e(surroundings.merge("TMP" => too_long_for_a_folder_in_it), MORDAVEL, free_port.to_s) do |_, log, server|
      assert_match(/^error: cannot make a folder/, log.gets)
      refute_predicate server.value, :success?
    ensure
      Process.kill(:KILL, server.pid) if server.alive?
    end
  end

  def test_the_server_takes_part_in_a_render
    port = free_port
    Open3.popen2e(surroundings, MORDAVEL, port.to_s) do |_, log, server|
      read_until(log, /^serving/)
      assert_match(/cannot listen/, Open3.capture2e(surroundings, MORDAVEL, port.to_s).first)
      modeller(Assets.options + WITH_SERVERS, "KELO_DR_HOSTS" => "127.0.0.1:#{port}") do |output, process|
        assert_predicate process.value, :success?, output.read
      end
      Process.kill(:HUP, server.pid)
      assert_match(/successfully set DR scene/, log.read)
      assert_predicate server.value, :success?
      assert_empty Dir.children("#{@folder}/tmp")
    ensure
      Process.kill(:KILL, server.pid) if server.alive?
    end
  end
end
