import { expect, test } from 'vitest';
import { _frameSkyFor, _frameSun } from './sky.ts';
import { _frameWxScene, _frameWxWords } from './weather.ts';

test.each([
  [-13, { top: [10, 14, 44], hor: [22, 26, 70], alpha: 0.8 }, /^linear/, /at 50% .*rgba\(10, 14, 44, 0.35\)/],
  [-3, { top: [43, 31, 115], hor: [173, 75, 105], alpha: 0.8 }, /rgba\(255, 180, 90, 0.175\)/, /at 50%/],
  [6, { top: [90, 75, 175], hor: [255, 140, 80], alpha: 0.75 }, /rgba\(255, 180, 90, 0.675\)/, /at 50% .*rgba\(255, 140, 80, 0.22\)/],
  [60, { top: [96, 165, 250], hor: [190, 232, 255], alpha: 0.56 }, /rgba\(255, 236, 170, 0.85\)/, /rgba\(190, 232, 255, 0.22\)/],
])('the sky with the sun at %i°', (altitude, colours, art, glow) => {
  const sky = _frameSkyFor(altitude, 180);
  expect(sky).toMatchObject({ ...colours, art: expect.stringMatching(art), glow: expect.stringMatching(glow) });
});

test('the sun crosses the bar from the left to the right', () => {
  const across = [45, 100, 180, 300].map((bearing) => /at ([\d.]+)%/.exec(_frameSkyFor(20, bearing).art)?.[1]);
  expect(across).toEqual(['4', '5.556', '50', '96']);
});

test.each([
  ['Greenwich at noon in June', 51.48, 0, '2026-06-21T12:02:00Z', 61.96, 180],
  ['Portland in the morning in March', 45.52, -122.68, '2026-03-20T14:12:00Z', 0, 90],
  ['Sydney at noon in December', -33.87, 151.21, '2026-12-21T01:53:00Z', 79.57, 0],
])('the sun over %s', (_, lat, lon, at, alt, az) => {
  const sun = _frameSun(lat, lon, new Date(at));
  expect(sun.alt).toBeCloseTo(alt, -0.4);
  expect(Math.abs(((sun.az - az + 540) % 360) - 180)).toBeLessThan(2);
});

test('a weather code and the clouds make a scene', () => {
  const codes = [0, 1, 3, 45, 48, 55, 66, 77, 82, 86, 96];
  expect(codes.map((code) => _frameWxScene({ code }))).toEqual([
    'clear',
    'clear',
    'cloud',
    'fog',
    'fog',
    'drizzle',
    'rain',
    'snow',
    'rain',
    'snow',
    'storm',
  ]);
  expect([_frameWxScene({ code: 0, cloud: 80 }), _frameWxScene({ cloud: 80 }), _frameWxScene(null)]).toEqual(['cloud', 'clear', 'clear']);
});

test('the weather in words', () => {
  expect(_frameWxWords('cloud', { temp: 20, wind: 30 })).toBe('cloudy · 68°F · wind 19 mph');
  expect(_frameWxWords('storm', { wind: 19 })).toBe('thunder');
});
