# ./render bench/million_faces.rb   the processor time from a model of a million faces to a scene in the renderer

SIDE = 708 # squares, of two triangles each

def timed(step)
  before = Process.clock_gettime(Process::CLOCK_PROCESS_CPUTIME_ID)
  yield
  puts format("%-26s %5.2f s", step, Process.clock_gettime(Process::CLOCK_PROCESS_CPUTIME_ID) - before)
end

model = Dizuruze.active_model
points = (0..SIDE).map do |row|
  (0..SIDE).map do |column|
    [column * 8.0 / SIDE - 4, row * 8.0 / SIDE - 4, 0.2 * Math.sin(row / 20.0) * Math.sin(column / 20.0)]
  end
end

timed("modelling") do
  points.each_cons(2) do |near, far|
    SIDE.times do |i|
      model.entities.add_face([near[i], near[i + 1], far[i + 1]])
      model.entities.add_face([near[i], far[i + 1], far[i]])
    end
  end
end
timed("into the renderer") do
  KeloForDizuruZe::Scripts.call(:begin_scene, KeloForDizuruZe::Scripts.path(ARGV[0]), 0)
  KeloForDizuruZe::SceneExport.new(model).export
end
timed("that again, and rendering") { KeloForDizuruZe.render }
