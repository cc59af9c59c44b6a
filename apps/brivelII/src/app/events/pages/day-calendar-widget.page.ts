import { Component, inject, type OnInit, signal } from '@angular/core';
import { WidgetTypeService } from '@app/platform/data/widget-type.service';
import { ClubService } from '@app/session/data/club.service';
import { GuestSignInService } from '@app/session/data/guest-sign-in.service';
import { ionic } from '@app/shared/ionic';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom, race, timer } from 'rxjs';
import { SectionEventsListComponent } from '../components/section-events-list.component';

const PATIENCE = 20_000;

/** A club's matches within its own website. That site has the key for this. */
@Component({
  selector: 'app-day-calendar-widget',
  imports: [ionic, SectionEventsListComponent],
  template: `
    <ion-content>
      @if (isReady()) {
        <app-section-events-list />
      } @else {
        <ion-spinner name="dots" />
      }
    </ion-content>
  `,
  styles: 'ion-spinner { display: block; margin: 30vh auto; }',
})
export class DayCalendarWidgetPage implements OnInit {
  private readonly clubs = inject(ClubService);
  private readonly guests = inject(GuestSignInService);
  private readonly navigation = inject(NavController);

  protected readonly isReady = signal(false);

  constructor() {
    document.documentElement.classList.add('day-cal-brivel-widget');
    inject(WidgetTypeService).address = location.pathname + location.hash;
  }

  async ngOnInit(): Promise<void> {
    const [club = '', id, key = ''] = location.hash.slice(1).split('/').map(decodeURIComponent);
    if (key) {
      await this.guests.initWidgetUser(Number(id), key, club);
    }
    const opened = this.clubs.currentClub.pipe(filter((current) => !!club && current.club === club));
    if (await firstValueFrom(race(opened, timer(key ? PATIENCE : 0)))) {
      this.isReady.set(true);
    } else {
      await this.navigation.navigateRoot('/not-authed');
    }
  }
}
