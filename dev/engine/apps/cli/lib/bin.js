// The host starts the engine with the script at this path.
import '../../../main.ts';
