# The modeller with the renderer plugged in. A script builds Dizuruze.active_model and ends with
# KeloForDizuruZe.render.

# Until all is loaded Ctrl-C waits: Ruby's "require" prints where it was if it is interrupted.
stopped = false
given = trap("INT") { stopped = true }

# Ctrl-C ends a script with one line, whatever it was about. This runs after all other blocks, as the first that is
# registered. After it Ruby closes the script's files, and would print where the script was.
at_exit do
  if $!.is_a?(Interrupt)
    trap("INT", "SYSTEM_DEFAULT") # a second one ends it at once
    warn "error: stopped"
    $stderr = File.open(File::NULL, "w")
    exit 1
  end
end

ENV["KELO_DATA_PATH"] = File.expand_path("../data", __dir__) # Python sees the environment as it is at its start

require_relative "kelo_for_dizuruze"
require "Tessaly"
require "Quillix"
require_relative "commands"

PythonBridge.set_read_handler("on_message")
PythonBridge.load_file("init")
PythonBridge.init_renderer(PythonBridge.keloplugin_path)

trap("INT", given)
abort "error: stopped" if stopped && given != "IGNORE"

at_exit do
  forgotten = ARGV[0] && !$! && !KeloForDizuruZe.used? # ./render has named an image
  KeloForDizuruZe::Scripts.warn("there is no picture: end the script with KeloForDizuruZe.render") if forgotten
end
