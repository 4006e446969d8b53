// The Privacy page brings the same by itself when it is opened first.
import './screens.ts';
