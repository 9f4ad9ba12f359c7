require "minitest/autorun"
require "#{ENV.fetch("KELO_STAGE")}/../test_plugins/RubyCallProbe"

class RubyCallTest < Minitest::Test
  def teardown
    assert_equal 0, Probe.guards, "a destructor was skipped"
  end

  def test_ruby_jumps_pass_through_native_code_as_they_are
    error = IOError.new
    assert_same error, assert_raises(IOError) { Probe.call(-> { raise error }) }
    assert_equal 5, catch(:out) { Probe.call(-> { Probe.call(-> { throw :out, 5 }) }) }
  end

  def test_native_exceptions_become_ruby_errors
    assert_raises(NoMemoryError) { Probe.throw_native("memory") }
    assert_equal "too long", assert_raises(RuntimeError) { Probe.throw_native("standard") }.message
    assert_raises(RuntimeError) { Probe.throw_native("number") }
  end

  def test_a_tried_call_hides_errors_and_delays_signals
    [nil, Object.new, -> { raise "lost" }, -> { throw :nowhere }].each do |callable|
      assert_nil Probe.try_call(callable, [])
      assert_nil $!
    end
    [Interrupt, SystemExit].each do |signal|
      log = []
      assert_raises(signal) { Probe.try_call(-> { raise signal }, log) }
      assert_equal ["went on"], log
    end
    assert_equal 1, Probe.try_call(-> { 1 }, [])
  end

  def test_conversions
    assert_equal [-2**31, 0.5, "äß"], Probe.convert(-2**31, 1/2r, "äß")
    assert_raises(RangeError) { Probe.convert(2**31, 0, "") }
    [[nil, 0, ""], [0, "1", ""], [0, 0, 1]].each { |wrong| assert_raises(TypeError) { Probe.convert(*wrong) } }
  end

  def test_held_values_survive_the_collector
    Probe.keep("only here" * 10)
    GC.verify_compaction_references(double_heap: true, toward: :empty)
    Array.new(10_000) { "filler" * 10 }
    assert_equal "only here" * 10, Probe.take_kept
  end
end
