import { inject, Injectable } from '@angular/core';
import { BrandingService } from '@app/platform/data/branding.service';
import { ClubService } from '@app/session/data/club.service';

/** Dresses the app in the current club's colours, and in its own while there is none. */
@Injectable({ providedIn: 'root' })
export class ClubThemeService {
  constructor() {
    const branding = inject(BrandingService);
    inject(ClubService).currentClub.subscribe((club) =>
      branding.setBrandingDirectly(club.branding, club.bannerImage),
    );
  }
}
