import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { openBoard, section } from '../testing.ts';

test('a page whose card waits for its design opens, though the design has it drawn again', async () => {
  section('hull_details', {
    loadEntity: () => on._cardDesignsLoad(),
    renderEntity: () => html`${on._zvCoreDesign('opportunity', { id: 'b-1', region: 'North' })?.body}`,
  });
  const layout = [{ type: 'hull_details', enabled: true, x: 1, y: 1, w: 6, h: 1 }];
  await openBoard(layout, 'opportunity', {
    coreCardLayouts: { opportunity: { hero: [], groups: [{ label: 'Lanes', fields: [['region', 4]] }] } },
  });
  await vi.waitFor(() => expect(document.querySelector('.card-body')?.textContent).toMatch(/^Lanes\s*RegionNorth/));
});
