import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { frameWeather, frameWhere } from '../shared/frame.ts';
import { placeOfHomes } from './homes.ts';
import { weatherAt } from './weather.ts';

const degrees = (most: number) => z.coerce.number().min(-most).max(most);

export const themes: ServerFeature = {
  routes: [answer(frameWhere, {}, (_, app) => placeOfHomes(app)), answer(frameWeather, { lat: degrees(90), lon: degrees(180) }, weatherAt)],
};
