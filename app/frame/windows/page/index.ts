import { _bootStep } from '#core/page/boot-step.ts';
import { expose } from '#core/page/handlers.ts';
import { copyPlainly } from './copied.ts';
import * as handlers from './handlers.ts';
import { startWindow } from './start.ts';
import './copied.css';
import './print.css';
import './windows.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
document.addEventListener('copy', copyPlainly);
// Features that load after this one have their pages by then.
addEventListener('DOMContentLoaded', () => _bootStep('the first screen', startWindow));
