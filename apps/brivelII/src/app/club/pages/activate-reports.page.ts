/*
 * Explains match reports and switches them on by setting `teamNews` in the club's site content.
 * The `activate` task saves the club behind a loader, then either pushes the team chooser onto the
 * surrounding nav or closes the modal. The chooser gets the club that the save returned, not the
 * input, which may still hold the state before the activation. The button is disabled while the
 * task runs.
 */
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

const LOADER_TIMEOUT_MS = 5000;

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
  /**
   * This is null if the component isn't inside an `ion-nav`. The task then closes the modal, as
   * there is no stack for the chooser.
   */
  private readonly stack = inject(IonNav, { optional: true });

  /**
   * Only its presence matters here: together with a stack, a non-empty id makes the task continue
   * with the team chooser. The id itself isn't passed on, as the chooser gets a fixed one.
   */
  readonly navId = input<string>();
  readonly showBack = input(true);
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();
  /** The teams that the person manages. */
  readonly myTeams = input.required<ContactLabel[]>();

  /** Activates match reports. If this fails, an error message appears and the modal stays open. */
  protected readonly activate = new Task(async () => {
    const savedClub = await this.saveClub();
    if (!savedClub) return;
    if (this.navId() && this.stack) {
      await this.chooseTeamForReport(this.stack, savedClub);
    } else {
      await this.close();
    }
  });

  private saveClub(): Promise<ClubRecord | false> {
    // The change is a function of the club record that it receives, so it builds on that record's
    // data and not on the `currentClub` input.
    const activateReports = ({ sitesData }: ClubRecord) => {
      // The order of the spreads matters: defaults come first, stored values override them, and
      // `teamNews` is set last. Stored content of `{ promotedContent: true }` becomes
      // `publishedEvents: false, promotedContent: true, teamNews: true`. A club without
      // `sitesData` gets just the two defaults and `teamNews`.
      const previousContent = { publishedEvents: false, promotedContent: false, ...sitesData?.sitesContent };
      return { sitesData: { ...sitesData, sitesContent: { ...previousContent, teamNews: true } } };
    };
    const save = () => this.account.editClub(this.currentClub().club, activateReports);
    return this.loader.withLoader(save, LOADER_TIMEOUT_MS, { spinner: 'bubbles' });
  }

  private async chooseTeamForReport(stack: IonNav, currentClub: ClubRecord): Promise<void> {
    // The chooser's component is loaded before the push starts, so this page stays on top until
    // then.
    await stack.push(await teamChooser(), {
      userTeams: this.myTeams(),
      currentUser: this.currentUser(),
      currentClub,
      showBack: false,
      fromQuickLinks: true,
      navId: 'quickLinksNav',
      showSearch: true,
      purpose: 'matchReport',
    });
  }
}
