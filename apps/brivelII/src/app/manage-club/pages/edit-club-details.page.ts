/*
 * Edits the settings of a club as a set of pending changes that are laid over the current club.
 * `valueChanged` collects the changes, and `editedClub` combines them with the club, so a field
 * shows its unsaved value while the club itself stays as it is. Saving asks for confirmation,
 * checks that the club is still the one the changes were made for, and applies them to the latest
 * club. The pending changes also decide whether saving is possible and whether leaving the page
 * needs a confirmation.
 */
import { Component, computed, inject, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { playCricketOptIn } from '@app/club/club.screens';
import { ManageService } from '@app/home/data/manage.service';
import { CurrencyUtilsService } from '@app/payments/accounts/data/currency-utils.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { UserAccountService } from '@app/session/data/user-account.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { InvalidDirective } from '@app/shared/directives/invalid.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { twitterSearch } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { CRICKET } from '@common/sports';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { changedProperties, type ClubEdits, parseDay } from '../data/club-changes';

type Consent = 'photo' | 'publication';

type TwitterUsers = Awaited<ReturnType<UserAccountService['searchTwitter']>>;

/** The settings of the whole club: season, consents, newsfeed, currency and social media. */
@Component({
  selector: 'app-edit-club-details',
  imports: [ionic, InvalidDirective, LoadingStateComponent, TranslatePipe],
  templateUrl: './edit-club-details.page.html',
})
export class EditClubDetailsPage {
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly products = inject(ClubProductsService);
  private readonly currencyUtils = inject(CurrencyUtilsService);
  private readonly dates = inject(DateTimeService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly language = inject(LanguageService);
  private readonly toasts = inject(ToastService);
  private readonly loader = inject(LoaderService);
  private readonly manage = inject(ManageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);

  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  /**
   * The code of the club whose settings are being changed. The current club may be another one, because a notification
   * can lead there.
   */
  private clubCode = '';
  /**
   * Contains only the fields that were changed, so an empty object means that there is nothing to
   * save. The keys are flat, such as `juniorCutOffDate`, while the page reads that value from
   * `registrationSettings` after `changedProperties` has been applied.
   */
  protected readonly changeProps = signal<ClubEdits>({});
  protected readonly newsfeedPermission = [0, 1, 2, 4];
  protected readonly consents: Consent[] = ['photo', 'publication'];

  /**
   * The club's code is the parameter, so the seasons are loaded again when the code changes, but
   * not for every other change to the club.
   */
  protected readonly clubSeasons = resource({
    params: shallowEqualComputed(() => this.currentClub().club),
    loader: () => this.products.getAllClubSeasons({ emptyOffline: true }),
  });
  private readonly countrySpecs = resource({ loader: () => this.currencyUtils.getOtherCountrySpecs() });
  /**
   * The list is empty while the countries are loading or if that failed; `hasValue` is checked
   * first because reading the value of a failed resource can throw. The set removes currencies
   * shared by several countries. In English, "EUR" becomes the code "eur" with the name "Euro
   * (EUR)". The names and their order follow the language of the app.
   */
  protected readonly currencyList = computed(() => {
    const specs = this.countrySpecs.hasValue() ? this.countrySpecs.value() : [];
    const codes = new Set(specs.flatMap(({ currency }) => currency));
    const names = new Intl.DisplayNames([this.language.locale()], { type: 'currency' });
    return [...codes]
      .map((code) => ({ code: code.toLowerCase(), name: `${names.of(code) ?? code} (${code})` }))
      .sort((a, b) => a.name.localeCompare(b.name));
  });

  /** The club with the unsaved changes. */
  protected readonly editedClub = computed(() => {
    const club = this.currentClub();
    return { ...club, ...changedProperties(club, this.changeProps()) };
  });
  protected readonly showECB = computed(() => {
    const { sportCodeId, countryCode } = this.currentClub();
    return sportCodeId === CRICKET && countryCode?.toUpperCase() === 'GB';
  });
  /**
   * Reads the current club instead of `editedClub`, because this choice is made in its own modal
   * and never enters `changeProps`. Opting in takes precedence, and an empty string means that
   * neither choice has been made.
   */
  protected readonly ecbChoice = computed(() => {
    const { ecbOptIn, ecbOptOut } = this.currentClub().registrationSettings ?? {};
    if (ecbOptIn) return 'on';
    return ecbOptOut ? 'off' : '';
  });
  /**
   * A time of 1 or less, such as the -1 that is stored when the date is turned off, means no
   * cut-off date. An invalid entry still counts as having one, so that the setting doesn't switch
   * itself off while somebody is typing.
   */
  protected readonly hasCutOff = computed(
    () => this.isCutOffDayInvalid() || (this.editedClub().registrationSettings?.juniorCutOffDate ?? -1) > 1,
  );
  /**
   * Has the same format as the text that `dateChanged` compares it with. If one changes, the other
   * has to follow.
   */
  protected readonly cutOffDay = computed(() => {
    const time = this.editedClub().registrationSettings?.juniorCutOffDate ?? -1;
    return time > 1 ? this.dates.fromMillis(time).toFormat('yyyy-MM-dd') : '';
  });
  protected readonly isCutOffDayInvalid = signal(false);
  /**
   * Counts keys and doesn't compare values, so a setting that was changed and then changed back
   * still counts as a change.
   */
  protected readonly notChanged = computed(() => !Object.keys(this.changeProps()).length);
  protected readonly isSavingDisabled = computed(() => this.notChanged() || this.isCutOffDayInvalid());

  constructor() {
    guardUnsavedChanges(() => !this.notChanged(), this);
  }

  ionViewWillEnter(): void {
    this.manage.setChildOpen('editClubDetails');
  }

  ionViewWillLeave(): void {
    this.manage.setChildOpen('');
  }

  protected valueChanged(change: ClubEdits): void {
    // Has to run before the update, because only the first change may fix the club. Later changes
    // keep that code even if the current club is another one by then, which is how `saveChanges`
    // notices the difference.
    if (this.notChanged()) {
      this.clubCode = this.currentClub().club;
    }
    this.changeProps.update((changes) => ({ ...changes, ...change }));
  }

  /** Turns the cut-off date on or off. It begins with today. */
  protected setDateValues(hasCutOff: boolean): void {
    // Must be read before the invalid mark is cleared. If no date is stored and the typed one is
    // invalid, `hasCutOff` is true only because of that mark; turning the date off then still
    // counts as a change, stores -1 and allows saving again.
    const isUnchanged = hasCutOff === this.hasCutOff();
    if (isUnchanged) return;

    this.isCutOffDayInvalid.set(false);
    const startOfToday = this.dates.getLocal().startOf('day').toMillis();
    this.valueChanged({ juniorCutOffDate: hasCutOff ? startOfToday : -1 });
  }

  /** Reads the date as it is typed. The previous one stays until the new one is valid. */
  protected dateChanged(text: string): void {
    const juniorCutOffDate = parseDay(text, this.dates);
    const isInvalid = juniorCutOffDate === undefined;
    this.isCutOffDayInvalid.set(isInvalid);
    // Text equal to the shown day isn't recorded, so an input event that changes nothing doesn't
    // create an unsaved change.
    const isNewDay = text !== this.cutOffDay();
    if (!isInvalid && isNewDay) {
      this.valueChanged({ juniorCutOffDate });
    }
  }

  /** Whether only administrators can change this consent. Members can do it only if the club has allowed that. */
  protected isConsentAdminOnly(kind: Consent): boolean {
    // Compares with false on purpose: a club without this setting counts as restricted to
    // administrators.
    return this.editedClub().clientSettings?.[`${kind}ConsentAdminOnly`] !== false;
  }

  protected setConsentAdminOnly(kind: Consent, isAdminOnly: boolean): void {
    // Without this check, a control that reports its existing value would mark the page as
    // changed.
    const isUnchanged = isAdminOnly === this.isConsentAdminOnly(kind);
    if (isUnchanged) return;
    this.valueChanged({ [`${kind}ConsentAdminOnly`]: isAdminOnly });
  }

  protected showMoreInfoConsent(tap: Event, kind: Consent): void {
    const heading = `clubTools.details.${kind}Consent`;
    void this.moreInfo.moreInfo(tap, { heading, message: `clubTools.details.${kind}ConsentInfo` });
  }

  protected showMoreInfoTeamNews(tap: Event): void {
    const heading = 'clubTools.details.teamNews';
    void this.moreInfo.moreInfo(tap, { heading, message: 'clubTools.details.teamNewsInfo' });
  }

  protected async ecbAdmin(): Promise<void> {
    const inputs = {
      isUser: false,
      currentClub: this.currentClub(),
      currentUser: this.account.getCurrentUser(),
    };
    await this.modals.open(playCricketOptIn, inputs, { cssClass: 'small-modal' });
  }

  /** Checks whether the typed name exists, and otherwise offers similar ones. */
  protected readonly searchTwitter = new Task(async () => {
    const handle = removeAtSign(this.editedClub().socialHandles?.twitter ?? '');
    if (!handle) return;

    const users = await this.account.searchTwitter(handle);
    const exists = users.some(({ screenName }) => removeAtSign(screenName) === handle);
    if (!users.length) {
      void this.alerts.showMessage('twitter.tryAgain', 'twitter.noUsers');
    } else if (exists) {
      await this.toasts.presentToast(this.language.text('clubTools.details.handleFound', { handle }));
    } else {
      await this.offerTwitterUsers(users);
    }
  });

  private async offerTwitterUsers(twitterUsers: TwitterUsers): Promise<void> {
    const wantsToChoose = await this.alerts.confirm(
      'clubTools.details.handleNotRecognised',
      'clubTools.details.isChooseOne',
      'twitter.choose',
    );
    if (!wantsToChoose) return;

    const chosenUser = await this.modals.open(twitterSearch, { twitterUsers });
    // Closing the selection without a choice leaves the typed name as it is. A chosen name becomes
    // a pending change like any other and still has to be saved.
    if (chosenUser?.screenName) {
      this.valueChanged({ twitter: chosenUser.screenName.value });
    }
  }

  protected readonly saveChanges = new Task(async () => {
    const isConfirmed = await this.alerts.confirm(
      'clubTools.details.save',
      'clubTools.details.saveChanges',
      'clubTools.details.save',
    );
    if (!isConfirmed) return;

    // Checked after the confirmation, because the current club can change while the dialog is
    // open.
    const hasChangedClub = this.currentClub().club !== this.clubCode;
    if (hasChangedClub) {
      // The changes were meant for the previous club.
      this.changeProps.set({});
      await this.goBack();
      return;
    }

    const isSaved = await this.loader.withLoader(() => this.sendChanges(), undefined, { spinner: 'bubbles' });
    if (!isSaved) return;

    this.userActions.record('savedEditClubDetails');
    // The changes must be cleared before navigating, or `canDeactivate` would ask about changes
    // that have just been saved. If saving fails, this isn't reached and they stay on the page for
    // another attempt.
    this.changeProps.set({});
    await this.goBack();
  });

  /** Saves the changes without overwriting those of other people. */
  private async sendChanges(): Promise<boolean> {
    // Calculates the new properties from the club that `editClub` provides, not from the one on
    // the page. `clubCode` names the club the edits began with.
    const savedClub = await this.account.editClub(this.clubCode, (latestClub) =>
      changedProperties(latestClub, this.changeProps()),
    );
    return !!savedClub;
  }

  async canDeactivate(): Promise<boolean> {
    if (this.notChanged()) return true;
    return this.alerts.confirm(
      'clubTools.details.back',
      'clubTools.details.backText',
      'clubTools.details.goBack',
    );
  }

  protected async goBack(): Promise<void> {
    await this.navigation.navigateBack('/app/manage');
  }
}

const removeAtSign = (handle: string) => handle.trim().replace(/^@/, '');
