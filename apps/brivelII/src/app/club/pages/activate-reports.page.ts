import { Component, inject, input } from '@angular/core';
import { teamChooser } from '@app/payments/invoices/invoices.screens';
import { LoaderService } from '@app/platform/data/loader.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';

/** Explains match reports to administrators, who can activate them here. */
@Component({
  selector: 'app-activate-reports',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'activateReports.title' | translate" />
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
        <ion-button expand="block" [disabled]="activate.running()" (click)="activate.run()">{{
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
  private readonly stack = inject(IonNav, { optional: true });

  readonly navId = input<string>();
  readonly showBack = input(true);
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();
  /** The teams that the person manages. */
  readonly myTeams = input.required<ContactLabel[]>();

  /** Activates match reports. If this fails, an error message appears and the modal stays open. */
  protected readonly activate = new Task(async () => {
    const { club } = this.currentClub();
    const change = ({ sitesData }: ClubRecord) => {
      const before = { publishedEvents: false, promotedContent: false, ...sitesData?.sitesContent };
      return { sitesData: { ...sitesData, sitesContent: { ...before, teamNews: true } } };
    };
    const work = () => this.account.editClub(club, change);
    const saved = await this.loader.withLoader(work, 5000, { spinner: 'bubbles' });
    if (!saved) return;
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
  });
}
