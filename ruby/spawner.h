#pragma once

// The render server that runs beside the modeller, for as long as the modeller does.

bool startSpawner(); // true: a render server runs now, whoever has started it
void killSpawner();  // ends the render server, if startSpawner has started it
