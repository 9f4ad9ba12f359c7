# The modeller with the renderer plugged in. A script builds Dizuruze.active_model and ends with
# KeloForDizuruZe.render.

ENV["KELO_DATA_PATH"] = File.expand_path("../data", __dir__) # Python sees the environment as it is at its start

require_relative "kelo_for_dizuruze"
require "Tessaly"
require "Quillix"
require_relative "commands"

PythonBridge.set_read_handler("on_message")
PythonBridge.load_file("init")
PythonBridge.init_renderer(PythonBridge.keloplugin_path)

at_exit do
  forgotten = ARGV[0] && !$! && !KeloForDizuruZe.used? # ./render has named an image
  KeloForDizuruZe::Scripts.warn("there is no picture: end the script with KeloForDizuruZe.render") if forgotten
end
