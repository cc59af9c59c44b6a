/*
 * Shows one week of fitness results, either a team's best three or the signed-in person's own, and
 * offers the actions around the league: starting, stopping, sharing, joining and leaving. Whether
 * there is a label decides between team and person throughout. The inputs, the contacts and the
 * current user determine what `activityResource` requests, and the displayed results are computed
 * from its value. The actions save through the services for labels and the address book. Joining
 * and a decision for a child then reload the activity explicitly.
 */
import { ApplicationRef, Component, computed, inject, input, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserFacingError } from '@app/platform/data/user-facing-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Environment } from '@common/environment';
import { fullName, guardianIdsOf } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import type { MemberActivity } from '@common/wire/team';
import { TranslatePipe } from '@ngx-translate/core';
import { BOLD_VALUE, insertBoldValue } from '../data/bold-value';
import {
  canSeeLeague,
  childrenInLeague,
  consecutiveDays,
  hasLeftLeague,
  isLeagueRunning,
  leagueMembers,
  rankMembers,
  startOfWeek,
  summariseActivity,
  takesPartInLeague,
  type ChartType,
} from '../data/fitness-league';
import { HealthService } from '../data/health.service';
import { ShareLeagueService } from '../data/share-league.service';
import { strivo, strivoIntro } from '../team.screens';

const MEMBERS_TIMEOUT_MS = 20_000;

/** The fitness league of a team. Without `contactLabel`, it shows the signed-in person's own week. */
@Component({
  selector: 'app-strivo-box',
  imports: [ionic, NotLoadedComponent, TranslatePipe, UserImageComponent],
  templateUrl: './strivo-box.component.html',
  styleUrl: './strivo-box.component.css',
})
export class StrivoBoxComponent {
  private readonly alerts = inject(AlertsService);
  private readonly application = inject(ApplicationRef);
  private readonly addressBook = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);
  private readonly health = inject(HealthService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly sharing = inject(ShareLeagueService);
  private readonly sheets = inject(SheetsService);
  private readonly toasts = inject(ToastService);
  private readonly tutorials = inject(TutorialOpenerService);
  private readonly socket = inject(WebsocketService);
  /**
   * Undefined until the address book first emits, which holds back the request for a team.
   */
  private readonly contacts = toSignal(this.addressBook.watchViewAddressBook());
  /**
   * With `requireSync`, Angular throws an error if the user isn't there at once. In return, the
   * code below needs no check for undefined.
   */
  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { requireSync: true });

  readonly contactLabel = input<ContactLabel>();
  readonly isManager = input(false);
  /** The member on whose page this box appears. Members see their own week there, but not the week of somebody else. */
  readonly contact = input<Contact>();

  /**
   * Managers see a team's box even without a running league, because they can start one from here.
   * Others see it only while the league is running.
   */
  protected readonly isVisible = computed(() => {
    const label = this.contactLabel();
    const contact = this.contact();
    if (label) return this.isManager() || isLeagueRunning(label);

    return !contact || contact.userAccountId === this.currentUser().userAccountId;
  });
  protected readonly isLeagueRunning = computed(() => {
    const label = this.contactLabel();
    return !!label && isLeagueRunning(label);
  });
  /**
   * In the person's own box there is no label, so the text is the one about a missing leader.
   */
  protected readonly emptyTextKey = computed(() => {
    const label = this.contactLabel();
    const isHidden = !!label && !canSeeLeague(this.currentUser(), label);
    return isHidden ? 'strivo.onlyTeam' : 'strivo.noLeader';
  });
  protected readonly optedIn = computed(() => takesPartInLeague(this.currentUser().address));

  /** On Mondays, the new week has hardly any results, so the previous one is shown. */
  private readonly isMonday = computed(() => new Date(this.dates.now()).getDay() === 1);
  /**
   * On Monday the 14th, the shown week is the one that began on the 7th. From Tuesday the 15th, it
   * is the one that began on the 14th. Loading, uploading, sharing and the modal all use this
   * value, so that they refer to the same week.
   */
  private readonly shownMonday = computed(() => startOfWeek(this.dates.now(), this.isMonday() ? -1 : 0));
  protected readonly teamWeekLabel = computed(() =>
    this.isMonday() ? 'strivo.lastWeek' : 'strivo.thisWeek',
  );
  /** Chosen at random, so that people sometimes see steps and sometimes minutes. */
  private readonly randomType: ChartType = Date.now() % 2 ? 'steps' : 'minutes';

  /**
   * While the params are undefined, the loader doesn't run and the resource has no value. It loads
   * again when the team, its members, the person or the shown Monday change.
   */
  protected readonly activityResource = resource({
    params: shallowEqualComputed(() => {
      const label = this.contactLabel();
      const contacts = this.contacts();
      const monday = this.shownMonday();
      if (!label) {
        // The check of `isVisible` prevents a request on the page of another member, where the box
        // isn't shown.
        const showsOwnWeek = this.optedIn() && this.isVisible();
        return showsOwnWeek ? { ids: [this.currentUser().userAccountId], monday } : undefined;
      }
      // Before the contacts have arrived, the team would seem to have no members, so the request
      // waits for them.
      if (!contacts || !this.isLeagueRunning()) return undefined;

      const members = leagueMembers(contacts, label, '');
      return { ids: members.map(({ userAccountId }) => userAccountId), monday };
    }),
    loader: async ({ params: { ids, monday } }) => {
      // An empty list is a valid answer. Only a missing one becomes an error, after which
      // `hasValue()` is false.
      const activity = await this.health.findFitnessActivity(ids, consecutiveDays(monday));
      // The service has already shown an error message.
      if (!activity) throw new UserFacingError();
      return activity;
    },
  });
  /**
   * Whether the results are being loaded for the first time. When they are loaded again, the previous results stay
   * visible.
   */
  protected readonly isLoading = computed(
    () => this.activityResource.isLoading() && !this.activityResource.hasValue(),
  );
  /**
   * The request for the person's own week contains a single id, so only the first entry matters.
   * Without data, both types are still returned, summarised from an empty list of days.
   */
  protected readonly personalResults = computed(() => {
    // `value()` throws if loading has failed, so `hasValue()` has to be asked first.
    const activity = this.activityResource.hasValue() ? this.activityResource.value() : [];
    const days = activity[0]?.fitnessActivity ?? [];
    const types: ChartType[] = ['steps', 'minutes'];
    return types.map((type) => ({ type, ...summariseActivity(days, type) }));
  });
  /**
   * Undefined means that there is no team or nothing has been loaded. An empty `rows` means that
   * the results are there, but nobody has recorded anything.
   */
  protected readonly results = computed(() => {
    const label = this.contactLabel();
    const contacts = this.contacts() ?? [];
    const activity = this.activityResource.hasValue() ? this.activityResource.value() : undefined;
    if (!label || !activity) return undefined;

    const members = leagueMembers(contacts, label, '');
    const randomResults = findBestThree(members, activity, this.randomType);
    // If the random type is minutes and nobody has any, steps are shown instead. The returned
    // `type` tells which of the two the rows contain.
    return randomResults.rows.length ? randomResults : findBestThree(members, activity, 'steps');
  });

  /**
   * Does nothing while there is no request, for example if the person doesn't take part.
   */
  reload(): void {
    this.activityResource.reload();
  }

  /**
   * Rounds before formatting, so that no decimals appear: 1234.6 becomes "1,235" in English.
   */
  protected formatNumber(value: number): string {
    return Math.round(value).toLocaleString(this.language.current());
  }

  protected async seeMoreStrivo(): Promise<void> {
    const user = this.currentUser();
    const inputs = {
      contact: user,
      currentUser: user,
      contactLabel: this.contactLabel(),
      startOfWeek: this.shownMonday(),
    };
    await this.modals.open(strivo, inputs, sidePanel);
    // In the modal, the person may have uploaded new steps from their phone.
    this.reload();
  }

  /**
   * The sheet returns the key of the chosen option. For a child, this is the user id, for
   * everything else a fixed word. Options that don't apply are set to undefined.
   */
  protected async strivoOptions(): Promise<void> {
    const label = this.contactLabel();
    const isInOwnLeague = !label && this.optedIn();
    const canManageLeague = this.isManager() && this.isLeagueRunning();
    // Sharing needs at least one row, because the rows are what is shared.
    const canShare = canManageLeague && !!this.results()?.rows.length;
    const children = label
      ? childrenInLeague(this.contacts() ?? [], label, this.currentUser().userAccountId)
      : [];
    // The same button works in both directions: it allows a child that has left the league to
    // return, and takes out one that hasn't.
    const childButtons = children.map(({ userAccountId, firstName: name, address }) => {
      const textKey = hasLeftLeague(address) ? 'strivo.options.allowChild' : 'strivo.options.stopChild';
      return [userAccountId, this.language.text(textKey, { name })] as const;
    });
    // JavaScript puts keys that are whole numbers first and in ascending order. The children
    // therefore precede the other options in this object, sorted by user id.
    const choice = await this.sheets.ask<string>('strivo.options.title', {
      ...Object.fromEntries(childButtons),
      optOut: isInOwnLeague ? 'strivo.options.optOut' : undefined,
      stopLeague: canManageLeague ? 'strivo.options.stopLeague' : undefined,
      share: canShare ? 'strivo.options.share' : undefined,
      learn: 'strivo.options.learn',
    });
    // Object keys are strings, so the numeric id has to be converted. Otherwise no child would
    // ever match.
    const chosenChild = children.find(({ userAccountId }) => String(userAccountId) === choice);
    if (chosenChild) {
      await this.decideForChild(chosenChild);
    }
    if (choice === 'optOut') {
      await this.leaveLeague();
    }
    if (choice === 'stopLeague' && label) {
      await this.stopLeague(label);
    }
    if (choice === 'share' && label) {
      await this.shareLeague(label);
    }
    if (choice === 'learn') {
      await this.learnMore();
    }
  }

  private async stopLeague({ contactLabelId, name }: ContactLabel): Promise<void> {
    const question = this.language.text('strivo.stop', { name });
    const isConfirmed = await this.alerts.confirm('strivo.sure', question, 'strivo.yes');
    if (isConfirmed) {
      // Here -1 replaces the time that `start` writes into this field.
      await this.labels.updateContactLabel({ contactLabelId, fitnessLeague: -1 });
    }
  }

  private async shareLeague(label: ContactLabel): Promise<void> {
    // Passes on the type together with the rows, so that the shared ranking is the one in the box,
    // even if it fell back to steps.
    const results = this.results();
    if (!results) return;
    await this.sharing.share(label, results.rows, results.type, this.shownMonday(), this.application);
  }

  /** Opens the website about the league, or the tutorial if there is no website. */
  private async learnMore(): Promise<void> {
    const { publicSite } = Environment;
    if (publicSite) {
      await this.browser.openUrl(`${publicSite}/brivel/strivoInformation`);
    } else {
      await this.tutorials.openTutorial('strivo', '');
    }
  }

  /** Explains the league, and then starts it or connects the phone, if the person has chosen this. */
  protected async explainLeague(): Promise<void> {
    const label = this.contactLabel();
    // Only a team whose league isn't running gets the version for managers. The person's own box
    // and a running league get the one for players.
    const canStartLeague = !!label && !this.isLeagueRunning();
    const inputs = { display: canStartLeague ? 'Manager' : 'Player', contactLabel: label } as const;
    const choice = await this.modals.open(strivoIntro, inputs);
    // Closing the modal with any other result changes nothing.
    if (choice === 'connect') {
      await this.connect();
    }
    if (choice === 'start' && label) {
      await this.start(label);
    }
  }

  /** Lets the person take part, once the phone has given access to its health data. */
  private async connect(): Promise<void> {
    // The upload comes first, because it shows whether the phone gives access. If it doesn't,
    // nothing is saved and the person hasn't joined.
    const hasAccess = await this.uploadShownWeek();
    if (!hasAccess) return;

    // Writes both fields, so that the time of an earlier opt-out doesn't remain beside the new
    // opt-in.
    const hasJoined = await this.saveParticipation({
      fitnessLeagueOptIn: Date.now(),
      fitnessLeagueOptOut: -1,
    });
    if (hasJoined) {
      // The uploaded days may belong to a week that has already been requested, so the results are
      // fetched again.
      this.activityResource.reload();
    }
  }

  /** Uploads the shown week from the phone. Returns false if the phone gives no access to its health data. */
  private async uploadShownWeek(): Promise<boolean> {
    // On a Monday this uploads the previous week, because that is the one on display.
    const uploadWeek = () => this.health.getHealth(this.shownMonday());
    const uploadedDays = await this.loader.withLoader(uploadWeek, undefined, { offline: true });
    return !!uploadedDays;
  }

  private async leaveLeague(): Promise<void> {
    const isConfirmed = await this.alerts.confirm('strivo.sure', 'strivo.stopSharing', 'strivo.yes');
    if (!isConfirmed) return;

    // Leaves the time of joining as it is and only adds the time of leaving. The notification is
    // cleared after saving has succeeded, so a failed attempt changes nothing on the phone.
    const isSaved = await this.saveParticipation({ fitnessLeagueOptOut: Date.now() });
    if (isSaved) {
      await this.health.clearStrivoNotification();
    }
  }

  /** Takes a child out of the league, or lets it take part again. Then the child itself can join. */
  private async decideForChild(child: Contact): Promise<void> {
    // Has to be read before saving, as it decides what is saved. A child that had left gets -1 in
    // both fields, so it counts as neither joined nor left. Any other child gets -1 for joining
    // and the current time for leaving.
    const isAllowedAgain = hasLeftLeague(child.address);
    const participation = { fitnessLeagueOptIn: -1, fitnessLeagueOptOut: isAllowedAgain ? -1 : Date.now() };
    const isSaved = await this.saveParticipation(participation, child);
    if (isSaved) {
      this.activityResource.reload();
    }
  }

  /**
   * Saves for the signed-in person unless another member is given. The update names only the
   * fields in `participation`, which is why callers list each one they want to change.
   */
  private async saveParticipation(
    participation: { fitnessLeagueOptIn?: number; fitnessLeagueOptOut: number },
    { userAccountId, address }: Pick<CurrentUser, 'userAccountId' | 'address'> = this.currentUser(),
  ) {
    // Without an address there is no record to update. Callers treat this like a failed save and
    // skip their next steps.
    if (!address) return false;

    return this.addressBook.updateProfileFields({
      addressBookId: address.addressBookId,
      addressId: address.addressId,
      targetUserAccountId: userAccountId,
      updateFields: { address: participation },
    });
  }

  /**
   * The question comes before saving, so that declining leaves the team unchanged. The invitations
   * come after it, so that nobody is invited to a league that couldn't be started. If sending
   * fails, the league runs nevertheless and the toast says so.
   */
  private async start(label: ContactLabel): Promise<void> {
    const otherMembers = await this.loadOtherMembers(label);
    const canStart = await this.confirmMembersWithoutPhone(otherMembers);
    if (!canStart) return;

    const { contactLabelId, name } = label;
    const isSaved = await this.labels.updateContactLabel({ contactLabelId, fitnessLeague: Date.now() });
    // A manager without other members has nobody to invite, so the league starts without a toast.
    if (!isSaved || !otherMembers.length) return;

    const isSent = await this.inviteMembers(otherMembers, label);
    const textKey = isSent ? 'strivo.notified' : 'strivo.notSent';
    void this.toasts.presentToast(this.language.text(textKey, { name }));
  }

  /** Loads the team's members, without the signed-in person. */
  private async loadOtherMembers(label: ContactLabel): Promise<Contact[]> {
    const { userAccountId: ownId } = this.currentUser();
    // Wait until all members are loaded. Otherwise some wouldn't be invited.
    await this.loader.withLoader(() => this.addressBook.waitForAllMembers(), MEMBERS_TIMEOUT_MS);
    // Reads the contacts only after the wait. A list taken before it could lack the members who
    // arrived meanwhile.
    const members = leagueMembers(this.contacts() ?? [], label, '');
    return members.filter(({ userAccountId }) => userAccountId !== ownId);
  }

  /** Sends a notification to the members. Returns false if the server refuses. */
  private async inviteMembers(members: Contact[], { contactLabelId, name }: ContactLabel): Promise<boolean> {
    const coachName = fullName(this.currentUser());
    try {
      await this.socket.request('sendNotification', {
        userAccountIds: members.map(({ userAccountId }) => userAccountId),
        message: this.language.text('strivo.invitation', { coachName, teamName: name }),
        targetUrl: `club/team/${contactLabelId}`,
        showNotification: true,
      });
      return true;
    } catch (error) {
      // Only a `RequestError` counts as a refusal and leads to the toast about it. Any other error
      // is passed on to the caller.
      if (!(error instanceof RequestError)) throw error;
      return false;
    }
  }

  /**
   * Children without a phone of their own can't take part. If there are several, asks whether to invite the team
   * anyway.
   */
  private async confirmMembersWithoutPhone(members: Contact[]): Promise<boolean> {
    const count = members.filter(usesPhoneOfParents).length;
    // A single child doesn't hold up the start: with 1 the league begins without a question, with
    // 2 the manager has to confirm.
    if (count <= 1) return true;

    const explanation = this.language.text('strivo.noPhone.text', { members: BOLD_VALUE });
    const countText = this.language.text('strivo.noPhone.count', { count });
    // The explanation is translated with `BOLD_VALUE` where the number of members belongs. The
    // counted phrase has a translation of its own, for singular and plural, and is inserted
    // afterwards.
    const message = insertBoldValue(explanation, countText);
    return this.alerts.confirm('strivo.noPhone.title', message, 'strivo.noPhone.continue');
  }
}

/** The best three members. Members who haven't recorded anything are left out. */
function findBestThree(members: readonly Contact[], activity: readonly MemberActivity[], type: ChartType) {
  // Filtering after ranking keeps the order. With 90, 40, 0 and 0 minutes, two rows remain, so
  // callers can't rely on three.
  const activeMembers = rankMembers(members, activity, type).filter((row) => row[type] > 0);
  return { type, rows: activeMembers.slice(0, 3) };
}

/** Whether a member has no phone of their own, so that their parents use the app for them. */
function usesPhoneOfParents(member: Contact): boolean {
  // Looks for guardians in the member's own address book, as they belong to a club.
  const hasGuardians = guardianIdsOf(member, member.addressBookId).length > 0;
  // Both conditions are needed. Missing settings alone would also count adults who have no
  // guardian.
  return !member.brivelSettings && hasGuardians;
}
