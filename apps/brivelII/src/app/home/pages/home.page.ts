import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { MobileHeaderComponent } from '@app/shared/components/mobile-header.component';
import { IonContent } from '@ionic/angular';

/** The first thing that a signed-in person sees. */
@Component({
  selector: 'app-home',
  imports: [IonContent, MobileHeaderComponent],
  templateUrl: './home.page.html',
})
export class HomePage {
  private readonly account = inject(UserAccountService);

  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  protected readonly user = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly club = toSignal(this.account.clubService.currentClub, { requireSync: true });
}
