import { Component, computed, input } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import type { Forecast } from '../data/event-weather.service';

/** Icons by the first two characters of the provider's code. The third one only distinguishes day and night. */
const icons: Record<string, string> = {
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

const warmth = [
  [28, 'hot'],
  [23, 'veryWarm'],
  [17, 'warm'],
  [12, 'moderate'],
  [8, 'mild'],
  [2, 'cool'],
  [-1, 'cold'],
] as const;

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

  protected readonly items = computed(() =>
    this.data().flatMap(({ dt, main, wind, weather }) =>
      weather.map(({ icon, description }) => {
        const degrees = main.temp - 273.15;
        const isNight = icon.startsWith('01') && icon.endsWith('n');
        const speed = Math.round(wind?.speed ?? 0);
        return {
          time: dt * 1000,
          icon: isNight ? 'moon-outline' : (icons[icon.slice(0, 2)] ?? 'cloud-outline'),
          degrees: Math.round(degrees),
          warmth: warmth.find(([above]) => degrees > above)?.[1] ?? 'freezing',
          wind: speed > WINDY_SPEED ? speed : 0,
          sky: icons[icon.slice(0, 2)] && icon.slice(0, 2),
          description,
        };
      }),
    ),
  );
}
