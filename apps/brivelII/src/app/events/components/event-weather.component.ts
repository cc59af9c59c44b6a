/*
 * Flattens the forecasts into one list item for each weather condition and shows the time, sky,
 * temperature and any strong wind of each. `describeWeather` does the conversion from the
 * provider's units and codes, so the template only chooses between ready values. The lookup tables
 * above it decide the icon and the warmth class.
 */
import { Component, computed, input } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import type { Forecast } from '../data/event-weather.service';

/** Icons by the first two characters of the provider's code. The third one only distinguishes day and night. */
const weatherIcons: Record<string, string> = {
  '01': 'sunny-outline',
  '02': 'partly-sunny-outline',
  '03': 'cloud-outline',
  '04': 'cloudy-outline',
  '09': 'rainy-outline',
  '10': 'rainy-outline',
  '11': 'thunderstorm-outline',
  '13': 'snow-outline',
  '50': 'cloudy-outline',
};

/** The CSS class for a temperature above each of these values, in degrees Celsius. */
const warmthClasses = [
  [28, 'hot'],
  [23, 'veryWarm'],
  [17, 'warm'],
  [12, 'moderate'],
  [8, 'mild'],
  [2, 'cool'],
  [-1, 'cold'],
] as const;

const KELVIN_AT_FREEZING_POINT = 273.15;

/** Wind is only shown above this speed. */
const WINDY_SPEED = 10;

/** The weather around the start of an event, hour by hour. */
@Component({
  selector: 'app-event-weather',
  imports: [ionic, DateTimePipe, TranslatePipe],
  template: `
    @for (item of items(); track $index) {
      <li>
        <time>{{ item.time | dateTime: 'toFormat' : 'HH:mm' }}</time>
        <ion-icon [name]="item.icon" aria-hidden="true" />
        <strong [class]="item.warmth">{{ item.degrees }}℃</strong>
        <span>{{ item.sky ? ('event.sky.' + item.sky | translate) : item.description }}</span>
        @if (item.wind) {
          <span class="wind">
            <ion-icon name="flag-outline" size="small" />{{ 'event.windy' | translate: { speed: item.wind } }}
          </span>
        }
      </li>
    }
  `,
  styleUrl: './event-weather.component.css',
  host: { role: 'list', class: 'card' },
})
export class EventWeatherComponent {
  readonly data = input.required<Forecast[]>();

  /**
   * A forecast with two conditions gives two items with the same time, and one without conditions
   * gives none.
   */
  protected readonly items = computed(() =>
    this.data().flatMap((forecast) =>
      forecast.weather.map((condition) => describeWeather(forecast, condition)),
    ),
  );
}

function describeWeather(
  { dt, main, wind }: Forecast,
  { icon: iconCode, description }: Forecast['weather'][number],
) {
  const degrees = main.temp - KELVIN_AT_FREEZING_POINT;
  // Rounded before the comparison with the limit: 10.4 becomes 10 and is hidden, while 10.5
  // becomes 11 and is shown. Missing wind counts as 0.
  const windSpeed = Math.round(wind?.speed ?? 0);
  const skyCode = iconCode.slice(0, 2);
  const isClearNight = skyCode === '01' && iconCode.endsWith('n');
  const skyIcon = weatherIcons[skyCode];
  // `find` takes the first limit that is exceeded, so `warmthClasses` must stay in descending
  // order. It compares the unrounded value: 290.4 K is about 17.25 °C, shown as 17 but already
  // "warm". For an unknown sky code, `sky` is undefined, and the template falls back to the
  // provider's description.
  return {
    time: dt * 1000,
    icon: isClearNight ? 'moon-outline' : (skyIcon ?? 'cloud-outline'),
    degrees: Math.round(degrees),
    warmth: warmthClasses.find(([minDegrees]) => degrees > minDegrees)?.[1] ?? 'freezing',
    wind: windSpeed > WINDY_SPEED ? windSpeed : 0,
    sky: skyIcon && skyCode,
    description,
  };
}
