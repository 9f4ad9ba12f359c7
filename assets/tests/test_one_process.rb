# Both converters and PyKelo in one process, as in the modeller: each keeps its own globals.

require "fiddle"
require "minitest/autorun"
require "tmpdir"
require "kelo_for_dizuruze"
require "Quillix"
require_relative "stored"

class TestOneProcess < Minitest::Test
  include Stored

  def python(script)
    ENV.update("PATH" => "/usr/bin", "PYTHONPATH" => "#{ENV["KELO_STAGE"]}/python") # Python finds its home by PATH
    library = Fiddle::Handle.new("libpython3.11.so.1.0", Fiddle::RTLD_NOW | Fiddle::RTLD_GLOBAL)
    Fiddle::Function.new(library["Py_InitializeEx"], [Fiddle::TYPE_INT], Fiddle::TYPE_VOID).call(0)
    Fiddle::Function.new(library["PyRun_SimpleString"], [Fiddle::TYPE_VOIDP], Fiddle::TYPE_INT).call("#{script}\0")
  end

  def test_the_scene_of_one_converter_is_unknown_to_the_other
    dictionary = Dizuruze.active_model.attribute_dictionary(KeloForDizuruZe::DICTIONARY, true)
    dictionary["serial_data"] = bytes(version(6), options, material_list([layered("Glass")]))
    assert Quillix.old_deserialize(Dizuruze.active_model)
    old = bytes(version(1), 0, 1, 0, "Glass7")

    Dir.mktmpdir do |folder|
      File.binwrite("#{folder}/old.orlmat", bytes(version(2), 1, 1, old).pack("C*"))
      assert_equal 0, python(<<~PYTHON)
        import PyKelo, PyQuillix
        assert 'url="/Glass"' in PyQuillix.getOrlmatXml("#{folder}/old.orlmat")
      PYTHON
    end
    assert_equal ["/Glass1"], urls(Quillix.convert_material(old, 1))
  end
end
