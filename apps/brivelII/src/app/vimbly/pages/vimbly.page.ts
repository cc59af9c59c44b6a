import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { StatusBarService } from '@app/platform/data/status-bar.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ProfileMenuButtonComponent } from '@app/shared/components/profile-menu-button.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { ViewDidEnter, ViewWillEnter, ViewWillLeave } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { VimblyHomeComponent } from '../components/vimbly-home.component';
import { VimblyLeftPanelComponent } from '../components/vimbly-left.component';

const DESKTOP = 899;

/** Where people begin a post, and find those that they have begun. */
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
          <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="leave()">
            <ion-icon slot="icon-only" name="close" />
          </ion-button>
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
  private readonly navigation = inject(NavController);
  private readonly statusBar = inject(StatusBarService);

  protected readonly user = toSignal(inject(UserAccountService).currentUser, { requireSync: true });

  /** On a wide window it has a head of its own, which leads back. */
  ionViewWillEnter(): void {
    document.documentElement.classList.toggle('noTopBar', innerWidth > DESKTOP);
  }

  async ionViewDidEnter(): Promise<void> {
    await this.statusBar.setLight();
  }

  async ionViewWillLeave(): Promise<void> {
    document.documentElement.classList.remove('noTopBar');
    await this.statusBar.setBrandContrast();
  }

  protected async leave(): Promise<void> {
    await this.navigation.navigateRoot('/app/dashboard');
  }
}
