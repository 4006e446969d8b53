import { followClock } from './follow-clock.ts';

setInterval(followClock, 60_000);
