require_relative "home"
require "kelo_for_dizuruze"

FOLDER = ENV["KELO_DATA_PATH"] = Dir.mktmpdir
at_exit { FileUtils.rm_rf(FOLDER) }
HOME = make_python_home(FOLDER)
require "Tessaly"
require "minitest/autorun" # last: the tests run at exit, before the bridge ends

class BridgeTest < Minitest::Test
  def python(source)
    answer = PythonBridge.direct_send("run", [source])
    assert answer == "done", answer
  end

  # Defines what Python can call, for the time of the block.
  def with_reply(name, body)
    KeloForDizuruZe.define_singleton_method(name, body)
    yield
  ensure
    KeloForDizuruZe.singleton_class.remove_method(name)
  end

  def assert_refused(message, &) = assert_equal(message, assert_raises(ArgumentError, &).message)

  def under_stress
    GC.stress = true
    yield
  ensure
    GC.stress = false
  end

  def with_vectors(list, vectors) = list.tap { vectors.each { |vector| list.appendVector(*vector) } }
  def vector_list(name, vectors) = with_vectors(Kelo::DefVectorListParam.new(name), vectors)
  def int_list(name, ints) = Kelo::DefIntListParam.new(name).tap { |list| ints.each { list.appendInt(_1) } }
  def vector_table(vectors) = with_vectors(Kelo::VectorTable.new, vectors)
end
