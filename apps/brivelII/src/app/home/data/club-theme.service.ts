import { inject, Injectable } from '@angular/core';
import { BrandingService } from '@app/platform/data/branding.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { StatusBarService } from '@app/platform/data/status-bar.service';
import { ClubService } from '@app/session/data/club.service';
import { distinctUntilChanged } from 'rxjs';

/** Dresses the app in the current club's colours, and in its own while there is none. Dates follow its clock. */
@Injectable({ providedIn: 'root' })
export class ClubThemeService {
  constructor() {
    const branding = inject(BrandingService);
    const dates = inject(DateTimeService);
    const statusBar = inject(StatusBarService);
    const { currentClub } = inject(ClubService);
    currentClub.subscribe((club) => {
      branding.setBrandingDirectly(club.branding, club.bannerImage);
      dates.setTimeZone(club.timezone);
    });
    // Only with another colour: the page that is open may have its own style.
    currentClub
      .pipe(distinctUntilChanged((one, other) => one.branding.bgColor === other.branding.bgColor))
      .subscribe((club) => void statusBar.setBrandContrast(club.branding));
  }
}
