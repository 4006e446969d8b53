// Only the second half calls the screens' functions, so they are offered from a file of their own and not announced before.
import './screens.ts';
import { _zvNzLoad } from './zones.ts';

const lookEveryMs = 30_000;

function lookForNews(): void {
  if (!document.hidden) void _zvNzLoad();
}

lookForNews();
setInterval(lookForNews, lookEveryMs);
