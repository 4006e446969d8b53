import { _bootStep } from '#core/page/boot-step.ts';
import { expose } from '#core/page/handlers.ts';
import * as heartbeat from './heartbeat.ts';
import * as meter from './meter.ts';

type Own = typeof heartbeat & typeof meter;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(heartbeat);
expose(meter);

/** Once the first screen stands: none of it may wait for this. */
export function startTelling(): void {
  _bootStep('the meter of use', meter._statTrackInit);
  _bootStep('the usage heartbeat', heartbeat._usageHeartbeatStart);
}
