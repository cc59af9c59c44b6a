import { inject, Service, signal } from '@angular/core';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { NavController } from '@ionic/angular/nav-controller';

/** Opens the calendar on the club's page from any other page. */
@Service()
export class ClubCalendarService {
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);

  /** True if the club's page should show its calendar. The page then sets this back to false. */
  readonly isCalendarRequested = signal(false);

  async openCalendar(): Promise<void> {
    this.isCalendarRequested.set(true);
    // On wide screens, the club's page is beside the dashboard.
    const clubPagePath = this.resolution.isMobileResolution ? '/app/club' : '/app/dashboard';
    await this.navigation.navigateRoot(clubPagePath);
  }
}
