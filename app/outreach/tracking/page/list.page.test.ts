import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { serve } from '#core/page/testing.ts';
import './second-half.ts';
import './settings.ts';

test('tracked mail is grouped by subject whatever its case, and long lists come in parts', async () => {
  const same = Array.from({ length: 60 }, (_, at) => ({
    id: `a${at}`,
    subject: at ? ' HELLO ' : 'Hello',
    sentAt: '2027-01-02',
    openCount: at ? 0 : 3,
    ...(at === 1 && { openCount: 1, clickCount: 2, clickSuspect: true, lastClickAt: '2027-01-02' }),
  }));
  const others = Array.from({ length: 25 }, (_, at) => ({ id: `b${at}`, subject: `Other ${at}`, sentAt: '2027-01-01' }));
  serve({ '/api/tracking/list': { ok: true, rows: [...others, ...same] } });
  document.body.innerHTML = '<div id="all"></div>';
  await on._trackListRender('all', '');
  expect(document.body.textContent).toMatch(/85 tracked across 26 subjects · 1 opened · 0 clicked.*Show 1 more subjects$/s);
  on._trkToggle(0);
  expect(document.getElementById('trkGrp0')?.textContent).toMatch(
    /✓ Opened ×3.*Opened \(likely auto\)\s*Scanned.*\+ 10 more in this group$/s,
  );

  // What the user has open stays so, also when a newer mail comes first.
  on._trkMoreGroups();
  expect(document.getElementById('trkGrp0')?.textContent).toContain('✓ Opened ×3');
  serve({ '/api/tracking/list': { ok: true, rows: [{ id: 'c', subject: 'New', sentAt: '2027-01-03' }, ...others, ...same] } });
  await on._trackListRender('all', '');
  const open = [...document.querySelectorAll('.trk-group:not([hidden])')].map(({ id, textContent }) => [id, textContent.includes('×3')]);
  expect(open).toEqual([['trkGrp1', true]]);

  await on._trackListRender('all', 'c');
  on._trkMoreFlat();
  expect(document.body.textContent).toMatch(/Show 26 more$/);
});

test.each([
  ['the one of all installs', 'https://cloud.example/tracking/open', true],
  ['one’s own, under the cloud’s path', 'https://t.quill.example/tracking/open', false],
  ['one’s own', 'https://t.quill.example/px', false],
  ['none', '', true],
])('the tracking host stands out unless it is one’s own: %s', (_, trackPixelBase, isAmber) => {
  document.body.innerHTML = '<b data-trackhost-chip></b>';
  on._cfgApplyTrackHost({ trackPixelBase, transportProxyUrl: 'https://cloud.example/transport' });
  expect(document.querySelector('[data-trackhost-chip]')?.matches('.amber')).toBe(isAmber);
});
