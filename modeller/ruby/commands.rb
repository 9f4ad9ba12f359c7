# What the plug-in offers to scripts: they load materials and options, write proxies, and render.

require_relative "mesh_lists"
require_relative "scene_export"
require_relative "scripts"

module KeloForDizuruZe
  ENGINE_MODES = { "buckets" => 0, "progressive" => 1, "opencl" => 3, "cuda" => 5 }.freeze
  RESTING_TIME = 0.02 # seconds between two rounds of events
  PROGRESS_PAUSE = 20 # seconds between two lines about the progress

  class << self
    # Whether the script has asked for a picture or a proxy.
    def used? = @used

    # Adds the material in an .orlmat file to the model. Where the file holds several, the name also chooses
    # one.
    def load_material(file, name = nil)
      keep_asset_file(:material, file, name) { active_model.materials.add(name || File.basename(file, ".*")) }
        .tap { |material| evaluate_material(material) }
    end

    # The model is rendered with the options of this .orlopt file from now on. The size of the picture is one of
    # them: without options it has 800 x 600 pixels.
    def load_options(file)
      keep_asset_file(:options, file) { active_model }
      nil
    end

    # Writes the faces in the definition, at any depth, as a .klmesh file. Gives the material of each material id
    # in it: the slots of a multi-material.
    def export_proxy(definition, file)
      @used = true
      proxy = Kelo::KLMeshFile.new
      ids = Hash.new { |known, material| known[material] = known.size }
      Placement.of(definition).each do |placement|
        raise Error, "#{placement.definition.name} is a proxy already" if placement.proxy

        placement.faces_by_material.each do |own, faces|
          proxy.addMesh(nil, *MeshLists.of(faces, ids[own || placement.material], placement.transform), nil)
        end
      end
      raise Error, "#{definition.name} has no faces" if ids.empty?

      settings = Kelo::KLMeshFileInfo.new
      settings.setOutputPath(Scripts.path(file))
      proxy.save(settings) or raise Error, "cannot write #{file}"
      ids.invert
    end

    # Renders the model into an image file, and gives its path. With a window it returns when that is closed.
    # With alpha the background is transparent in the file. Where closing the window or Ctrl-C stops the render, a
    # file beside the image gets the part that there is; Ctrl-C also ends the script.
    def render(image = ARGV[0] || "render.png", alpha: true, window: ENV.key?("KELO_WINDOW"),
               engine: ENV.fetch("KELO_ENGINE", "buckets"))
      @used = true
      mode = ENGINE_MODES[engine.to_s] or raise Error, "there is no engine #{engine}: use #{ENGINE_MODES.keys * " or "}"
      raise Error, "only the script's main thread can render" unless Thread.current == Thread.main

      image = Scripts.path(image)
      started = Time.now
      Scripts.call(:begin_scene, image, mode, model_folder)
      set_limits
      SceneExport.new(active_model).export
      Scripts.call(:drop_alpha) unless alpha
      interrupted = run_render(window, started)
      saved = save_image(image, started, interrupted)
      nil while window && Scripts.call(:wait_at_window) # also after a failure: its reason is shown there
      saved.is_a?(Error) ? raise(saved) : saved
    rescue Interrupt
      abort "error: stopped"
    end

    # Python may call on_message in the middle of any call from Ruby, so this only notes that the render has
    # ended.
    def on_message(text)
      @finished = true if text == "finished"
    end

    private

    # A model that is no file yet is in the script that builds it.
    def model_folder
      path = active_model.path
      File.dirname(Scripts.path(path.empty? ? $PROGRAM_NAME : path))
    end

    def keep_asset_file(kind, file, name = nil)
      path = Scripts.path(file)
      Scripts.told.clear
      text = Scripts.call(:read_asset_file, kind, path, name)
      yield.tap do |owner|
        dictionary = owner.attribute_dictionary(DICTIONARY, true)
        dictionary["xml"] = text
        dictionary["xml_folder"] = File.dirname(path)
      end
    end

    # Tells the engine when a render in passes ends: the --noise, --minutes and --samples of ./render. Without
    # any it ends at the samples that the render options ask for.
    def set_limits
      limits = { "noise" => 0.001, "minutes" => 0, "samples" => 0 }
      return if limits.none? { |name, _| ENV.key?("KELO_#{name.upcase}") }

      noise, minutes, samples = limits.map do |name, default|
        given = ENV.fetch("KELO_#{name.upcase}", default)
        limit = Float(given, exception: false)
        (0...2**31).cover?(limit) ? limit : raise(Error, "--#{name} cannot be #{given}")
      end
      PythonBridge.set_rt_params(noise, minutes, samples.ceil, false, true)
    end

    # Gives the path of the image or of its part, or the error for which there is none.
    def save_image(image, started, interrupted)
      saved = Scripts.call(:save_image, image)
      stopped = saved ? "stopped: the part that was rendered is in #{saved}" : "stopped"
      abort "error: #{stopped}" if interrupted
      puts saved == image ? format("%s after %.1f s", image, Time.now - started) : stopped
      saved
    rescue Error => e
      e
    end

    # Whether Ctrl-C has ended it.
    def run_render(window, started)
      @finished = false
      @next_line = PROGRESS_PAUSE
      Scripts.call(:start_render, window, Scripts.path($PROGRAM_NAME))
      until @finished
        pump_events
        share = Scripts.call(:poll)
        show_progress(share, started) unless window # a window has a progress bar of its own
      end
      false
    rescue Interrupt
      true
    ensure
      PythonBridge.cancel_render # after Ctrl-C, or any other signal or error
      PythonBridge.pump_message  # else the message that this render has ended would count for the next
      print "\r\e[K" if $stdout.tty?
    end

    def pump_events
      sleep RESTING_TIME
      PythonBridge.pump_message
    end

    # A bar that fills in a terminal, elsewhere a line now and then.
    def show_progress(share, started)
      seconds = Time.now - started
      if $stdout.tty?
        print format("\r[%-30s] %3.0f %%  %.0f s ", "#" * (30 * share).round, 100 * share, seconds)
      elsif seconds >= @next_line
        $stderr.puts format("Rendering: %.0f %% after %.0f s", 100 * share, seconds)
        @next_line = seconds + PROGRESS_PAUSE
      end
    end
  end
end
