/*
 * Opens the club named in the URL's hash and shows its events once that club is the current one.
 * If the hash has a key, it signs in with it first. The list isn't created before the club is
 * open, and a failed or late opening leads to the page for people who aren't signed in.
 */
import { Component, inject, type OnInit, signal } from '@angular/core';
import { WidgetTypeService } from '@app/platform/data/widget-type.service';
import { ClubService } from '@app/session/data/club.service';
import { GuestSignInService } from '@app/session/data/guest-sign-in.service';
import { ionic } from '@app/shared/ionic';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom, race, timer } from 'rxjs';
import { SectionEventsListComponent } from '../components/section-events-list.component';

const SIGN_IN_TIMEOUT_MS = 20_000;

/** Shows a club's matches within the club's own website. The page's URL contains the key that signs in the website. */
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
    const addressParts = location.hash.slice(1).split('/');
    // For '#abc/12/key', this gives 'abc', '12' and 'key'. Splitting comes before decoding, so an
    // encoded slash within a part doesn't divide it.
    const [clubCode = '', userAccountId, apiKey = ''] = addressParts.map(decodeURIComponent);
    if (apiKey) {
      await this.guests.initWidgetUser(Number(userAccountId), apiKey, clubCode);
    }
    const openedClub = this.clubs.currentClub.pipe(filter(({ club }) => !!clubCode && club === clubCode));
    // Starts counting only when race subscribes, after the sign-in call. Without a key there is
    // nothing to wait for, so the club must already be open. The timer emits 0, which counts as
    // not open.
    const timeout = timer(apiKey ? SIGN_IN_TIMEOUT_MS : 0);
    const isClubOpen = !!(await firstValueFrom(race(openedClub, timeout)));
    if (isClubOpen) {
      this.isReady.set(true);
    } else {
      await this.navigation.navigateRoot('/not-authed');
    }
  }
}
