// The page on which every zone is read. It holds one state (base/state.ts), draws all of it with `render`, and patches the
// document to match, so that a redraw never disturbs what a reader is doing.
import { expose } from '#core/page/handlers.ts';
import { watchReading } from './base/beacons.ts';
import { patch } from './base/patch.ts';
import { drawWith, zone } from './base/state.ts';
import { giveBackTyped, noteBoxes, putTypedBy, watchTyping } from './base/typed.ts';
import { rotateHighlights } from './cards/highlights.ts';
import { boot, previewBoot } from './entrance.ts';
import * as handlers from './handlers.ts';
import { render } from './layout.ts';
import { wearLook } from './look.ts';
import { showLitTab, zrOpen, zrWatch } from './navigation.ts';
import './style/page.css';
import './style/cards.css';
import './style/homes.css';
import './style/work.css';

const root = document.getElementById('zone')!;

expose(handlers);
drawWith(() => {
  wearLook(zone.PAYLOAD ?? {});
  if (zone.refusal) putTypedBy();
  else noteBoxes();
  for (const box of patch(root, render())) {
    zrOpen(box.closest('[data-pane]')?.getAttribute('data-pane') ?? '');
    box.focus({ preventScroll: true });
  }
  giveBackTyped();
  showLitTab();
  zrWatch();
});
// Every form of the page is sent by its handler.
addEventListener('submit', (event) => event.preventDefault(), { capture: true });
watchReading();
watchTyping();
rotateHighlights();
if (zone.PREVIEW) previewBoot();
else void boot();
