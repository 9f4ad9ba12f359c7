# Stored records put together by hand, and a reader for the text that they become.

module Stored
  module_function

  # Integers and floats take four bytes, booleans one, texts have their length first; arrays are bytes.
  def bytes(*values)
    values.flat_map do |value|
      case value
      when Array then value
      when true, false then value ? 1 : 0
      when Integer then [value].pack("l<").bytes
      when Float then [value].pack("e").bytes
      when String then bytes(value.bytesize, value.bytes)
      end
    end
  end

  def version(number, tag = 0) = number << 16 | tag
  def zeros(count) = [0] * count
  def identity = bytes(1.0, 0.0, 0.0, 0.0, 1.0, 0.0, 0.0, 0.0, 1.0, 0.0, 0.0, 0.0)
  def optional(child) = child ? bytes(true, child) : bytes(false)

  # Each of these is a type number and a record.

  def bitmap(file) = bytes(0, version(1), 4, 0, version(1), identity, identity, zeros(28), version(1), 1, 0.1, 1.0, file, true)
  def plain_color(*rgb) = bytes(5, version(1), *rgb, 1.0)
  def blend(a, b) = bytes(10, version(1), optional(a), optional(b), 0.5)
  def sky(turbidity) = bytes(12, version(3), false, zeros(58), "", version(1), 0, 8, sun(turbidity), true)

  def diffuse(color: [0.5] * 3, transparency: [0.0] * 3, texture: nil)
    bytes(2, version(2), *color, *transparency, 1.0, 1.0, optional(texture), false)
  end

  def named(name, uuid = "") = bytes(version(2), name, uuid)
  def layered(name, layer = diffuse, uuid: "") = bytes(1, version(2), 1, layer, 1, 0, named(name, uuid))
  def first_layered(name, layer = diffuse) = bytes(1, version(1), 1, layer, 1, 0, name)
  def bump(name, base, uuid: "") = bytes(3, version(3), 1.0, false, base, named(name, uuid))
  def two_sided(name, front, back) = bytes(7, version(1), named(name), optional(front), optional(back), false)
  def multi(name, *slots) = bytes(2, version(2), slots.size, *slots, named(name))
  def reference(uuid) = bytes(13, version(1), named("R"), uuid)
  def linked(name, text, material, uuid: "") = bytes(6, version(1), version(1), 0, text, material, named(name, uuid))

  # These have no type number.

  def sun(turbidity) = bytes(version(2), identity, 0.0, 0.0, 1.0, 0.0, turbidity, zeros(37), "Other", "Other")

  def options(width: 640, background: nil)
    bytes(version(0, 1), version(1), zeros(668), version(1), zeros(336), version(1), zeros(76), optional(background),
          false, zeros(36), 480, width, zeros(56), 0, zeros(40))
  end

  def material_list(materials) = bytes(version(1), materials.size, *materials)

  def urls(text) = text.scan(/<Asset .* url="(.*)" >/).flatten
  def value(text, name) = text[%r{name="#{name}".*\n\s*<value>(.*)</value>}, 1]
end
