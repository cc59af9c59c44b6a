import { Component, inject } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ionic } from '@app/shared/ionic';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ManageService } from '../data/manage.service';

/** Clubs had their fixtures on other websites; now they have a website here, and this page says so. */
@Component({
  selector: 'app-website-widgets',
  imports: [ionic, StandardHeaderComponent, TranslatePipe],
  template: `
    <ion-header>
      <app-standard-header
        [backButton]="true"
        defaultHref="/app/manage"
        [title]="'clubTools.tools.widgets' | translate"
      />
    </ion-header>
    <ion-content>
      <section class="card">
        <h2>{{ 'clubTools.widgets.fixtures' | translate }}</h2>
        <p>{{ 'clubTools.widgets.deprecated' | translate }}</p>
        <p class="soft">{{ 'clubTools.widgets.about' | translate }}</p>
        <ion-button fill="outline" (click)="openWebsite()">{{
          'clubTools.widgets.website' | translate
        }}</ion-button>
      </section>
    </ion-content>
  `,
})
export class WebsiteWidgetsPage {
  private readonly account = inject(UserAccountService);
  private readonly manage = inject(ManageService);
  private readonly navigation = inject(NavController);

  ionViewWillEnter(): void {
    this.manage.setChildOpen('widgets');
  }

  ionViewWillLeave(): void {
    this.manage.setChildOpen('');
  }

  protected async openWebsite(): Promise<void> {
    const { isWebmaster } = this.account.getCurrentUser().address ?? {};
    await this.navigation.navigateForward(isWebmaster ? '/app/website' : '/app/club-website');
  }
}
