import { inject, Service } from '@angular/core';
import { BrandingService } from '@app/platform/data/branding.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { StatusBarService } from '@app/platform/data/status-bar.service';
import { ClubService } from '@app/session/data/club.service';
import { distinctUntilChanged } from 'rxjs';

/**
 * Applies the current club's colours to the app, or the standard ones if there is no club. It also sets the time zone
 * for dates.
 */
@Service()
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
    // Only update the status bar if the colour has changed, because the current page may have its own style for it.
    currentClub
      .pipe(distinctUntilChanged((one, other) => one.branding.bgColor === other.branding.bgColor))
      .subscribe((club) => void statusBar.setBrandContrast(club.branding));
  }
}
