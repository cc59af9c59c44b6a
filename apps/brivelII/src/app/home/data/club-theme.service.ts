import { inject, Injectable } from '@angular/core';
import { BrandingService } from '@app/platform/data/branding.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ClubService } from '@app/session/data/club.service';

/** Dresses the app in the current club's colours, and in its own while there is none. Dates follow its clock. */
@Injectable({ providedIn: 'root' })
export class ClubThemeService {
  constructor() {
    const branding = inject(BrandingService);
    const dates = inject(DateTimeService);
    inject(ClubService).currentClub.subscribe((club) => {
      branding.setBrandingDirectly(club.branding, club.bannerImage);
      dates.setTimeZone(club.timezone);
    });
  }
}
