type Options = Omit<Intl.DateTimeFormatOptions, 'timeZone' | 'timeZoneName'>;
export interface LocalFormat {
  format(at: Date | number): string;
}

/**
 * Writes days and times as the computer's calendar and clock show them. It is made once, for each new format costs more than a
 * row. A plain one keeps the time zone in which it was made, also after a journey, so this one is only given what the clock shows.
 */
export function localFormat(locale: string | undefined, options: Options): LocalFormat {
  const form = new Intl.DateTimeFormat(locale, { ...options, timeZone: 'UTC' });
  return {
    format(at) {
      const time = new Date(at);
      const day = [time.getFullYear(), time.getMonth(), time.getDate()] as const;
      return form.format(Date.UTC(...day, time.getHours(), time.getMinutes(), time.getSeconds()));
    },
  };
}
