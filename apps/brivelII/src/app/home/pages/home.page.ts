import { NgComponentOutlet } from '@angular/common';
import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AREA_SLOTS } from '@app/area-slots';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { from } from 'rxjs';
import { DashboardComponent } from '../components/dashboard.component';

/** The first thing that a signed-in person sees. */
@Component({
  selector: 'app-home',
  imports: [DashboardComponent, NgComponentOutlet],
  templateUrl: './home.page.html',
})
export class HomePage {
  private readonly account = inject(UserAccountService);
  private readonly clubPage = inject(AREA_SLOTS).find(({ home }) => home?.club)?.home?.club;

  /** Chosen once, like the tabs around the page. */
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly club = this.isMobile || !this.clubPage ? undefined : toSignal(from(this.clubPage()));
}
