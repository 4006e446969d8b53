import type { Platform, ShellWindow } from './platform.ts';

/** Shows at once that the app is coming. Its page loads nothing. */
export function createSplash(platform: Platform, firstRun: boolean): ShellWindow {
  const lines = firstRun
    ? ['Making your book', 'It stays on this computer', 'Laying out your desk']
    : ['Opening your book', 'Fetching what came in', 'Laying out your desk'];
  const address = `data:text/html;charset=utf-8,${encodeURIComponent(splashPage(lines))}`;
  return platform.open({ address, width: 420, height: 260, frameless: true, title: 'zovira' });
}

function splashPage(lines: string[]): string {
  return `<!doctype html><title>zovira</title>
<style>
  html { height: 100%; background: #0b1220; color: #dbe4ee; font: 14px/1.5 system-ui, sans-serif; cursor: default; user-select: none; -webkit-app-region: drag }
  body { height: 100%; margin: 0; display: grid; place-content: center; justify-items: center; gap: 14px }
  b { font-size: 22px; letter-spacing: .01em }
  p { margin: 0; color: #9db0c4; transition: opacity .25s }
  path { stroke-dasharray: 1; animation: draw 1.6s ease-in-out infinite alternate }
  @keyframes draw { from { stroke-dashoffset: .7 } }
  @media (prefers-reduced-motion: reduce) { path { animation: none } p { transition: none } }
</style>
<svg width="44" height="44" viewBox="0 0 15 15" fill="none" stroke-width="2"><path pathLength="1" d="M1 2.5h13" stroke="#dbe4ee"/><path pathLength="1" d="M14 12.5H1" stroke="#dbe4ee"/><path pathLength="1" d="M12.5 2.5 2.5 12.5" stroke="#06b6d4"/></svg>
<b>zovira</b><p role="status">${lines[0]}</p>
<script>
  const lines = ${JSON.stringify(lines)}, line = document.querySelector('p');
  let at = 0;
  setInterval(() => {
    line.style.opacity = 0;
    setTimeout(() => { line.textContent = lines[++at % lines.length]; line.style.opacity = 1 }, 250);
  }, 2200);
</script>`;
}
