import { Component, computed, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { datePicker } from '@app/events/events.screens';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService, bottomSheet } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { RoPublishService } from '@app/website/data/ro-publish.service';
import { MINUTE_MS } from '@common/time';
import type { AlertTicker } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';

/** Whether members or visitors of the website see the notice now. */
function isVisible({ text, inApp, onWeb, expiry }: Partial<AlertTicker> = {}): boolean {
  const hasPlace = inApp !== false || !!onWeb;
  const hasEnded = (expiry ?? 0) <= Date.now();
  return !!text && hasPlace && !hasEnded;
}

/** Edits a short notice at the top of the app and on the club's website. It ends with a chosen day. */
@Component({
  selector: 'app-alert-banner-settings',
  imports: [ionic, ModalHeadComponent, DateTimePipe, TranslatePipe],
  templateUrl: './alert-banner-settings.page.html',
})
export class AlertBannerSettingsComponent extends ModalScreen<void> {
  private readonly account = inject(UserAccountService);
  private readonly dates = inject(DateTimeService);
  private readonly modals = inject(ModalService);
  private readonly rights = inject(RightsService).rights;
  private readonly sitePages = inject(RoPublishService);
  private readonly toasts = inject(ToastService);

  private readonly club = toSignal(this.account.clubService.currentClub, { requireSync: true });
  private readonly savedTicker = computed(() => this.club().partnerData?.alertTicker);
  private readonly edits = signal<Partial<AlertTicker>>({});
  protected readonly ticker = computed<AlertTicker>(() => ({
    text: '',
    inApp: true,
    onWeb: false,
    expiry: this.endOfToday(),
    ...this.savedTicker(),
    // If the notice has ended, suggest today as its new last day.
    ...(this.expired() && { expiry: this.endOfToday() }),
    ...this.edits(),
  }));
  /** Whether there is nothing to save. A notice that has ended can be shown again without a change. */
  protected readonly notChanged = computed(() => !this.expired() && !Object.keys(this.edits()).length);
  protected readonly live = computed(() => isVisible(this.savedTicker()));
  protected readonly expired = computed(() => {
    const { text = '', expiry = 0 } = this.savedTicker() ?? {};
    return !!text && expiry <= Date.now();
  });
  protected readonly isHiddenText = computed(() => !!this.ticker().text.trim() && !isVisible(this.ticker()));
  /** Whether the club's website can show the notice. It can't if the website isn't made with this app. */
  protected readonly allowWebsite = computed(() => {
    const { setup, pagesBackupTime } = this.club().sitesData ?? {};
    return !!(setup?.domain || pagesBackupTime);
  });

  private endOfToday(): number {
    return this.dates.fromMillis(Date.now()).endOf('day').toMillis();
  }

  protected changeTicker(edit: Partial<AlertTicker>): void {
    this.edits.update((edits) => ({ ...edits, ...edit }));
  }

  protected async chooseLastDay(): Promise<void> {
    const inputs = { dates: this.ticker().expiry, multiple: false, proposed: false };
    const choice = await this.modals.open(datePicker, inputs, bottomSheet);
    if (!choice?.date) return;
    const endOfDay = this.dates.fromMillis(choice.date).endOf('day').toMillis();
    this.changeTicker({ expiry: endOfDay });
  }

  protected readonly saveAndClose = new Task(async () => {
    const isSaved = await this.saveTicker(this.ticker());
    if (isSaved) {
      await this.close();
    }
  });

  /**
   * Ends the notice now. Its end is set to a minute ago, because the app's clock may be up to a minute late and would
   * still show the notice.
   */
  protected readonly endNotice = new Task(() =>
    this.saveTicker({ ...this.ticker(), expiry: Date.now() - MINUTE_MS }),
  );

  /** Saves the notice without overwriting other changes to the club. */
  private async saveTicker(alertTicker: AlertTicker): Promise<boolean> {
    const { club } = this.club();
    let wasOnWebsite = false;
    const savedClub = await this.account.editClub(club, ({ partnerData }) => {
      wasOnWebsite = !!partnerData?.alertTicker?.onWeb;
      return { partnerData: { ...partnerData, alertTicker } };
    });
    if (!savedClub) return false;

    this.edits.set({});
    const changesWebsite = alertTicker.onWeb || wasOnWebsite;
    if (changesWebsite) {
      void this.publishOnWebsite();
    }
    return true;
  }

  /**
   * Publishes the footer of the website, which contains the notice. Only people who can edit the website may do this.
   */
  private async publishOnWebsite(): Promise<void> {
    const canPublish = this.allowWebsite() && this.rights().canEditWebsite;
    if (!canPublish) return;
    const isPublished = await this.sitePages.publishRoutes(['partial=partials/footer.ejs']);
    await this.toasts.presentToast(isPublished ? 'clubTools.banner.online' : 'clubTools.banner.notOnline');
  }
}
