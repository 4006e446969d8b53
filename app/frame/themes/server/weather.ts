import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import type { Refused } from '#core/shared/route.ts';
import type { Point } from '../shared/frame.ts';
import type { Weather } from '../shared/weather.ts';

interface Current {
  current?: { temperature_2m?: number; weather_code?: number; cloud_cover?: number; wind_speed_10m?: number };
}

/** The weather now, asked for a place no finer than ten kilometres: the sky needs no more, and nobody learns the address. */
export async function weatherAt({ lat, lon }: Point, app: App): Promise<(Weather & { ok: true }) | Refused> {
  const asked = new URL(`${address(app.loadConfig(), 'openMeteoUrl')}/forecast`);
  asked.search = String(
    new URLSearchParams({
      latitude: lat.toFixed(1),
      longitude: lon.toFixed(1),
      current: 'temperature_2m,weather_code,cloud_cover,wind_speed_10m',
    }),
  );
  try {
    const answer = await app.fetch('The weather for the backdrop you chose', asked, { signal: AbortSignal.timeout(10_000) });
    const { current } = (await answer.json()) as Current;
    if (!answer.ok || !current) return { ok: false, error: `The weather service answered ${answer.status}.` };
    return { ok: true, code: current.weather_code, cloud: current.cloud_cover, temp: current.temperature_2m, wind: current.wind_speed_10m };
  } catch {
    return { ok: false, error: 'The weather service can’t be reached.' };
  }
}
