#pragma once

// The render server that runs beside the modeller, for as long as the modeller does.

bool startSpawner(); // true when one runs now, whoever has started it
void killSpawner();  // only the one that was started here
