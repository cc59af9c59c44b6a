import { inject, Injectable, signal } from '@angular/core';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { NavController } from '@ionic/angular/nav-controller';

/** Leads from anywhere to the calendar on the club's own page. */
@Injectable({ providedIn: 'root' })
export class ClubCalendarService {
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);

  /** The club's page shows its calendar, and takes this back. */
  readonly isWanted = signal(false);

  async open(): Promise<void> {
    this.isWanted.set(true);
    // On a wide window the club stands beside the dashboard.
    await this.navigation.navigateRoot(this.resolution.isMobileResolution ? '/app/club' : '/app/dashboard');
  }
}
