import { Component, inject, input, output, resource } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import type { StripeConnectedAccount } from '@common/wire/payments/accounts';
import type { ClubRecord } from '@common/wire/session';
import { ActionSheetController } from '@ionic/angular/action-sheet-controller';
import { IonButton } from '@ionic/angular/ion-button';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonSkeletonText } from '@ionic/angular/ion-skeleton-text';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { cardOutline } from 'ionicons/icons';
import { newStripeSetup } from '../accounts.screens';
import { StripeAccountService } from '../data/stripe-account.service';
import { chooseReplacement } from '../data/replacement';

/** Where the club gets what is paid by card. */
@Component({
  selector: 'app-stripe-accounts',
  imports: [DateTimePipe, IonButton, IonIcon, IonItem, IonLabel, IonList, IonSkeletonText, TranslatePipe],
  templateUrl: './stripe-accounts.component.html',
  styleUrl: './club-accounts.css',
})
export class StripeAccountsComponent {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly sheets = inject(ActionSheetController);
  private readonly stripeService = inject(StripeAccountService);

  readonly currentClub = input.required<ClubRecord>();
  readonly changed = output();

  /** False when they couldn't be loaded. */
  protected readonly accounts = resource({
    params: () => this.currentClub().club || undefined,
    loader: () => this.stripeService.getClubConnectedAccounts(),
  });

  constructor() {
    addIcons({ cardOutline });
  }

  protected async connectNew(): Promise<void> {
    const done = await this.modals.open(newStripeSetup, { onBoarding: false, inModal: true });
    this.accounts.reload();
    if (done?.accountCreated) await this.renew();
  }

  protected async showOptions(account: StripeConnectedAccount): Promise<void> {
    const sheet = await this.sheets.create({
      header: account.stripeDisplayName,
      buttons: [
        { text: this.language.text('manageClub.accounts.manage.remove'), role: 'destructive' },
        { text: this.language.text('Cancel'), role: 'cancel' },
      ],
    });
    await sheet.present();
    if ((await sheet.onDidDismiss()).role !== 'destructive') return;
    const others = (this.accounts.value() || []).filter((one) => one !== account);
    const replacement = await chooseReplacement(
      this.alerts,
      others.map((one) => ({
        id: one.stripeConnectedAccountId,
        label: `${one.stripeDisplayName}: ${one.stripeEmail}`,
      })),
    );
    if (replacement === undefined) return;
    if (!(await this.stripeService.deleteAccount(account.stripeConnectedAccountId, replacement))) return;
    this.accounts.reload();
    await this.renew();
  }

  private async renew(): Promise<void> {
    await this.account.getLatestDravoVoucher(this.currentClub().club);
    this.changed.emit();
  }
}
