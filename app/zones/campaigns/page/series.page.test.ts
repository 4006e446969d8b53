import { expect, test } from 'vitest';
import { html } from '#core/page/html.ts';
import { serve } from '#core/page/testing.ts';
import type { CampaignView, Setup } from '../shared/campaign.ts';
import { _zvZoneCampOffer } from './handlers.ts';
import { runBody } from './series.ts';

test('nothing is said to be on its way to somebody whose series has ended', () => {
  const steps = [
    { key: 'fit', name: 'Why it fits', subject: 'A page for you', status: 'sent', sentAt: '2026-12-31T10:00:00Z' },
    { key: 'price', name: 'Pricing', subject: 'Your prices', status: 'approved', dueAt: '2027-01-13T10:00:00Z' },
  ];
  const people = [
    { ref: 'a', name: 'Sara', status: 'active', steps },
    { ref: 'b', name: 'Dev', status: 'stopped', stopReason: 'opted out of email', steps },
  ];
  const series = { status: 'active', mode: 'approve', tracks: people, signals: [] } as unknown as CampaignView;
  const box = document.createElement('div');
  box.innerHTML = html`${runBody(series, { lenses: [] } as unknown as Setup)}`.text;
  const [sara, dev] = [...box.querySelectorAll('.zc-track')].map((track) => track.lastElementChild?.textContent?.replace(/\s+/g, ' '));
  expect(sara).toContain('Approved');
  expect(sara).toContain('Send now');
  expect(dev).toContain('Not sent');
  expect(dev).not.toMatch(/Approved|Send now|Hold|Jan/);
});

test('a series is offered once somebody is on the zone who could read it', async () => {
  const setup = { ok: true, eligible: true, campaign: null, people: [] as object[] };
  serve({ '/api/room/campaign/setup': setup });
  await _zvZoneCampOffer('Room-1');
  expect(document.getElementById('zvZcOffer')).toBeNull();
  setup.people.push({ ref: 'a', name: 'Sara' });
  await _zvZoneCampOffer('Room-1');
  expect(document.getElementById('zvZcOffer')).not.toBeNull();
});
