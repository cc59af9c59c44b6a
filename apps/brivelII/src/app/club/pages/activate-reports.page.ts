import { Component, inject, input } from '@angular/core';
import { teamChooser } from '@app/payments/invoices/invoices.screens';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';

/** What match reports are, for an administrator who may switch them on. */
@Component({
  selector: 'app-activate-reports',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        @if (navId() && showBack()) {
          <ion-buttons slot="start">
            <ion-button [attr.aria-label]="'Back' | translate" (click)="stack?.pop()">
              <ion-icon slot="icon-only" name="chevron-back" />
            </ion-button>
          </ion-buttons>
        }
        <ion-title>
          <h1>{{ 'activateReports.title' | translate }}</h1>
        </ion-title>
        <ion-buttons slot="end">
          <ion-button [attr.aria-label]="'clubPage.close' | translate" (click)="close()">
            <ion-icon slot="icon-only" name="close-outline" />
          </ion-button>
        </ion-buttons>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <div class="empty">
        <ion-icon name="newspaper" />
        <p>{{ 'activateReports.write' | translate }}</p>
        <p>{{ 'activateReports.publish' | translate }}</p>
        <p>
          <strong>{{ 'activateReports.start' | translate }}</strong>
        </p>
      </div>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="activate()">{{
          'activateReports.activate' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: '.empty ion-icon { font-size: 88px; color: var(--line-strong); }',
})
export class ActivateReportsComponent extends ModalScreen<void> {
  private readonly account = inject(UserAccountService);
  private readonly loader = inject(LoaderService);
  protected readonly stack = inject(IonNav, { optional: true });

  readonly navId = input<string>();
  readonly showBack = input(true);
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();
  /** Those that the person manages. */
  readonly myTeams = input.required<ContactLabel[]>();

  constructor() {
    super();
  }

  /** Goes on only when the club's record came back: after a refusal the person was told why. */
  protected async activate(): Promise<void> {
    const { club, sitesData } = this.currentClub();
    const before = {
      publishedEvents: false,
      promotedContent: false,
      ...(sitesData?.['sitesContent'] as object),
    };
    const changes = { sitesData: { ...sitesData, sitesContent: { ...before, teamNews: true } } };
    const saved = await this.loader
      .withLoader(() => this.account.updateClubWS(changes, club), 5000, { spinner: 'bubbles' })
      .catch(() => '');
    if (typeof saved === 'string') return;
    if (!this.navId() || !this.stack) return this.close();
    await this.stack.push(await teamChooser(), {
      userTeams: this.myTeams(),
      currentUser: this.currentUser(),
      currentClub: saved,
      showBack: false,
      fromQuickLinks: true,
      navId: 'quickLinksNav',
      showSearch: true,
      purpose: 'matchReport',
    });
  }
}
