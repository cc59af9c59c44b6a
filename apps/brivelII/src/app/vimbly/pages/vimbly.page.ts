import { Component, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { OtherClubsService } from '@app/home/data/other-clubs.service';
import { changeClub } from '@app/home/home.screens';
import { AppNameService } from '@app/platform/data/app-name.service';
import { StatusBarService } from '@app/platform/data/status-bar.service';
import { LinkedClubService } from '@app/session/data/linked-club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ProfileMenuButtonComponent } from '@app/shared/components/profile-menu-button.component';
import { FirstViewService } from '@app/shared/data/first-view.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import type { ViewDidEnter, ViewWillEnter, ViewWillLeave } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { VimblyHomeComponent } from '../components/vimbly-home.component';
import { VimblyLeftPanelComponent } from '../components/vimbly-left.component';

/** On wider screens, the app shows a bar at the top. */
const MAX_PHONE_WIDTH = 899;

/** Vimbly's home page, where people create posts and find existing ones. */
@Component({
  selector: 'app-vimbly',
  imports: [ionic, ProfileMenuButtonComponent, TranslatePipe, VimblyHomeComponent, VimblyLeftPanelComponent],
  template: `
    <ion-header class="ion-no-border">
      <ion-toolbar>
        <ion-buttons slot="start" class="me">
          <app-profile-menu-button [currentUser]="user()" />
        </ion-buttons>
        <ion-title>
          <h1><img src="./assets/gfx/VimblyLogoSm.png" alt="Vimbly" /></h1>
        </ion-title>
        <ion-buttons slot="end">
          @if (isOwnApp) {
            @if (otherClubs().canChange) {
              <ion-button
                fill="clear"
                class="me"
                [attr.aria-label]="'changeClub.open' | translate"
                (click)="changeClub()"
              >
                <ion-icon slot="icon-only" name="swap-horizontal" />
              </ion-button>
            }
          } @else {
            <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="openHome()">
              <ion-icon slot="icon-only" name="close" />
            </ion-button>
          }
        </ion-buttons>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <div class="home">
        <app-vimbly-left />
        <div class="rest"><app-vimbly-rest /></div>
      </div>
    </ion-content>
  `,
  styleUrl: './vimbly.page.css',
})
export class VimblyPage implements ViewWillEnter, ViewDidEnter, ViewWillLeave {
  private readonly firstView = inject(FirstViewService);
  private readonly linkedClub = inject(LinkedClubService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly statusBar = inject(StatusBarService);

  /**
   * The code of a club, if the page was opened with a link to this club. Only used if Vimbly runs as an app of its own.
   */
  readonly clubCode = input<string>();

  private readonly account = inject(UserAccountService);
  /** True if Vimbly runs as an app of its own. This page is then the first one, and has no back button. */
  protected readonly isOwnApp = !inject(AppNameService).isBrivel();
  protected readonly otherClubs = toSignal(inject(OtherClubsService).otherClubs, { requireSync: true });
  protected readonly user = toSignal(this.account.currentUser, { requireSync: true });

  /** Hides the app's bar at the top of a wide screen, because this page has a header of its own. */
  ionViewWillEnter(): void {
    const isWideScreen = innerWidth > MAX_PHONE_WIDTH;
    document.documentElement.classList.toggle('noTopBar', isWideScreen && !this.isOwnApp);
  }

  async ionViewDidEnter(): Promise<void> {
    this.firstView.reportFirstPageReady();
    void this.linkedClub.switchToClub(this.clubCode(), this);
    await this.statusBar.setLight();
  }

  async ionViewWillLeave(): Promise<void> {
    document.documentElement.classList.remove('noTopBar');
    await this.statusBar.setBrandContrast();
  }

  protected async changeClub(): Promise<void> {
    await this.modals.open(changeClub, {});
  }

  protected async openHome(): Promise<void> {
    await this.navigation.navigateRoot('/app/dashboard');
  }
}
