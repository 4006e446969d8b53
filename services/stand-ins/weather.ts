import { startStandIn, type StandIn } from './stand-in.ts';

const report = {
  current_condition: [{ temp_F: '54', temp_C: '12', weatherDesc: [{ value: 'Light rain' }] }],
  nearest_area: [{ areaName: [{ value: 'Astoria' }], country: [{ value: 'United States of America' }] }],
};

/** The weather service: JSON for `format=j1`, and else words for people. */
export function startWeather(): Promise<StandIn> {
  return startStandIn([
    [/^GET \/$/, ({ query }) => (query.get('format') === 'j1' ? { json: report } : { bytes: Buffer.from('Light rain') })],
  ]);
}
