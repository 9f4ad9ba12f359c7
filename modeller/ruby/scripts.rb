require "json"
require "set"

module KeloForDizuruZe
  class Error < StandardError; end

  # The functions of pyCallbacks.py.
  module Scripts
    def self.call(name, *arguments)
      text = PythonBridge.direct_send(name.to_s, arguments.map { |argument| JSON.generate(argument) })
      raise Error, "the plug-in's Python scripts do not answer #{name}" if text.empty?

      answer = JSON.parse(text)
      answer["warnings"].each { |line| warn(line) if told.add?(line) }
      raise Error, answer["error"] if answer["error"]

      answer["value"]
    end

    # The warnings so far. Each comes once, however many pictures show the same materials and options.
    def self.told = @told ||= Set.new

    # A warning takes the line of the progress bar, which is drawn anew below it.
    def self.warn(line) = $stderr.puts("#{"\r\e[K" if $stderr.tty?}warning: #{line}")

    # Ruby joins no folder in the locale's encoding with a name in another one.
    def self.path(file) = File.expand_path(Dizuruze.utf8(File.path(file)), Dizuruze.utf8(Dir.pwd))
  end
end
