import { ApplicationRef, Component, computed, inject, input, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { TutorialOpenerService } from '@app/features/data/tutorial-opener.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserFacingError } from '@app/platform/data/user-facing-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Environment } from '@common/environment';
import { fullName, guardianIdsOf } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import {
  canSeeLeague,
  type ChartType,
  consecutiveDays,
  isLeagueRunning,
  leagueMembers,
  rankMembers,
  startOfWeek,
  summariseActivity,
  takesPartInLeague,
} from '../data/fitness-league';
import { HealthService } from '../data/health.service';
import { ShareLeagueService } from '../data/share-league.service';
import { strivo, strivoIntro } from '../team.screens';

/** The fitness league of a team. Without `contactLabel`, the signed-in person's own week. */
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
  private readonly wss = inject(WebsocketService);
  private readonly contacts = toSignal(this.addressBook.watchViewAddressBook());
  protected readonly me = toSignal(inject(UserAccountService).currentUser, { requireSync: true });

  readonly contactLabel = input<ContactLabel>();
  readonly isManager = input(false);
  /** The member on whose page this is shown. Only the members themselves see their week there. */
  readonly contact = input<Contact>();

  protected readonly isShown = computed(() => {
    const [label, contact] = [this.contactLabel(), this.contact()];
    if (label) return this.isManager() || isLeagueRunning(label);
    return !contact || contact.userAccountId === this.me().userAccountId;
  });
  protected readonly isLeagueRunning = computed(() => {
    const label = this.contactLabel();
    return !!label && isLeagueRunning(label);
  });
  protected readonly emptyTextKey = computed(() => {
    const label = this.contactLabel();
    return label && !canSeeLeague(this.me(), label) ? 'strivo.onlyTeam' : 'strivo.noLeader';
  });
  protected readonly optedIn = computed(() => takesPartInLeague(this.me().address));

  /** On a Monday, there are no results yet, so last week is shown. */
  private readonly isMonday = computed(() => new Date(this.dates.now()).getDay() === 1);
  private readonly shownMonday = computed(() => startOfWeek(this.dates.now(), this.isMonday() ? -1 : 0));
  protected readonly teamWeekLabel = computed(() =>
    this.isMonday() ? 'strivo.lastWeek' : 'strivo.thisWeek',
  );
  /** Steps or minutes, by chance, so that people see both from time to time. */
  private readonly randomType: ChartType = Date.now() % 2 ? 'steps' : 'minutes';

  protected readonly activityResource = resource({
    params: shallowEqualComputed(() => {
      const [label, contacts, monday] = [this.contactLabel(), this.contacts(), this.shownMonday()];
      if (!label) {
        return this.optedIn() && this.isShown() ? { ids: [this.me().userAccountId], monday } : undefined;
      }
      if (!contacts || !this.isLeagueRunning()) return undefined;
      const ids = leagueMembers(contacts, label, '').map(({ userAccountId }) => userAccountId);
      return { ids, monday };
    }),
    loader: async ({ params: { ids, monday } }) => {
      const activity = await this.health.findFitnessActivity(ids, consecutiveDays(monday));
      // The service has already shown an error message.
      if (!activity) throw new UserFacingError();
      return activity;
    },
  });
  /** False while results are loaded again, because the previous ones stay on the screen. */
  protected readonly isLoading = computed(
    () => this.activityResource.isLoading() && !this.activityResource.hasValue(),
  );
  protected readonly personalResults = computed(() => {
    const days =
      (this.activityResource.hasValue() && this.activityResource.value()[0]?.fitnessActivity) || [];
    return (['steps', 'minutes'] as const).map((type) => ({ type, ...summariseActivity(days, type) }));
  });
  protected readonly results = computed(() => {
    const [label, contacts] = [this.contactLabel(), this.contacts() ?? []];
    const activity = this.activityResource.hasValue() ? this.activityResource.value() : undefined;
    if (!label || !activity) return undefined;

    const rank = (type: ChartType) => {
      const rows = rankMembers(leagueMembers(contacts, label, ''), activity, type);
      return { type, rows: rows.filter((row) => row[type] > 0).slice(0, 3) };
    };
    const first = rank(this.randomType);
    return first.rows.length ? first : rank('steps');
  });

  reload(): void {
    this.activityResource.reload();
  }

  protected formatNumber(value: number): string {
    return Math.round(value).toLocaleString(this.language.current());
  }

  protected async seeMoreStrivo(): Promise<void> {
    const user = this.me();
    const inputs = {
      contact: user,
      currentUser: user,
      contactLabel: this.contactLabel(),
      startOfWeek: this.shownMonday(),
    };
    await this.modals.open(strivo, inputs, sidePanel);
    // The person may have loaded new steps from their phone in the meantime.
    this.reload();
  }

  protected async strivoOptions(): Promise<void> {
    const label = this.contactLabel();
    const managed = this.isManager() && this.isLeagueRunning();
    const way = await this.sheets.ask('strivo.options.title', {
      optOut: !label && this.optedIn() ? 'strivo.options.optOut' : undefined,
      stopLeague: managed ? 'strivo.options.stopLeague' : undefined,
      share: managed && this.results()?.rows.length ? 'strivo.options.share' : undefined,
      learn: 'strivo.options.learn',
    });
    if (way === 'optOut') {
      await this.leaveLeague();
    }
    if (way === 'stopLeague' && label) {
      await this.stopLeague(label);
    }
    if (way === 'share' && label) {
      await this.shareLeague(label);
    }
    if (way === 'learn') {
      await this.learnMore();
    }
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

  /** Explains the league, then does what the person has chosen there. */
  protected async discover(): Promise<void> {
    const label = this.contactLabel();
    const starts = !!label && !this.isLeagueRunning();
    const display = starts ? 'Manager' : 'Player';
    const choice = await this.modals.open(strivoIntro, { display, contactLabel: label });
    if (choice === 'connect') {
      await this.connect();
    }
    if (choice === 'start' && label) {
      await this.start(label);
    }
  }

  /** Lets the person take part, once the phone has given access to its health data. */
  private async connect(): Promise<void> {
    const days = await this.loader.withLoader(() => this.health.getHealth(this.shownMonday()), undefined, {
      offline: true,
    });
    if (days && (await this.saveParticipation({ fitnessLeagueOptIn: Date.now(), fitnessLeagueOptOut: -1 }))) {
      this.activityResource.reload();
    }
  }

  private async leaveLeague(): Promise<void> {
    if (await this.alerts.confirm('strivo.sure', 'strivo.stopSharing', 'strivo.yes')) {
      const isOut = await this.saveParticipation({ fitnessLeagueOptOut: Date.now() });
      if (isOut) {
        await this.health.clearStrivoNotification();
      }
    }
  }

  private async saveParticipation(address: { fitnessLeagueOptIn?: number; fitnessLeagueOptOut: number }) {
    const { userAccountId, address: own } = this.me();
    if (!own) return false;
    return this.addressBook.updateProfileFields({
      addressBookId: own.addressBookId,
      addressId: own.addressId,
      targetUserAccountId: userAccountId,
      updateFields: { address },
    });
  }

  private async start(label: ContactLabel): Promise<void> {
    const me = this.me();
    // Wait until all members are loaded, so that nobody is left out.
    await this.loader.withLoader(() => this.addressBook.waitForAllMembers(), 20_000);
    const members = leagueMembers(this.contacts() ?? [], label, '').filter(
      ({ userAccountId }) => userAccountId !== me.userAccountId,
    );
    const phoneless = members.filter(
      (member) => !member.brivelSettings && guardianIdsOf(member, member.addressBookId).length > 0,
    ).length;
    if (phoneless > 1 && !(await this.confirmMembersWithoutPhone(phoneless))) return;

    const { contactLabelId, name } = label;
    const saved = await this.labels.updateContactLabel({ contactLabelId, fitnessLeague: Date.now() });
    if (!saved || !members.length) return;

    const message = this.language.text('strivo.invitation', {
      coachName: fullName(me),
      teamName: name,
    });
    const request = this.wss.request('sendNotification', {
      userAccountIds: members.map(({ userAccountId }) => userAccountId),
      message,
      targetUrl: `club/team/${contactLabelId}`,
      showNotification: true,
    });
    const isSent = await request.then(
      () => true,
      (error: unknown) => {
        if (!(error instanceof RequestError)) throw error;
        return false;
      },
    );
    void this.toasts.presentToast(this.language.text(`strivo.${isSent ? 'notified' : 'notSent'}`, { name }));
  }

  /** Asks whether to go on, because children who use their parents' phones can't take part. */
  private confirmMembersWithoutPhone(count: number): Promise<boolean> {
    const [before = '', after = ''] = this.language.text('strivo.noPhone.text', { members: '|' }).split('|');
    const message = markup`${before}<strong>${this.language.text('strivo.noPhone.count', { count })}</strong>${after}`;
    return this.alerts.confirm('strivo.noPhone.title', message, 'strivo.noPhone.continue');
  }

  private async stopLeague({ contactLabelId, name }: ContactLabel): Promise<void> {
    const question = this.language.text('strivo.stop', { name });
    if (await this.alerts.confirm('strivo.sure', question, 'strivo.yes')) {
      await this.labels.updateContactLabel({ contactLabelId, fitnessLeague: -1 });
    }
  }

  private async shareLeague(label: ContactLabel): Promise<void> {
    const results = this.results();
    if (!results) return;
    await this.sharing.share(label, results.rows, results.type, this.shownMonday(), this.application);
  }
}
