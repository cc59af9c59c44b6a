import { inject, Service, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { MembersService } from '@app/contacts/data/members.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { SaveJsonService } from '@app/shared/data/files/save-json.service';
import { isFileMissingError, SiteFilesReader } from '@app/shared/data/files/site-files';
import {
  leaderboard,
  type LeaderboardData,
  type LeaderboardPayments,
  monthlyBuckets,
  type PaymentBucket,
  roundAndSortBuckets,
  weeklyBuckets,
} from '@common/leaderboard';
import type { Loadable } from '@common/loadable';
import { rewardsSettingsOf } from '@common/rewards';
import { DAY_MS } from '@common/time';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { BehaviorSubject, combineLatest, firstValueFrom, type Observable, type Subscription } from 'rxjs';
import { RewardsService } from './rewards.service';

const LEADERBOARD_FILE = 'leaderboard.json';
const MAX_LEADERBOARD_AGE_MS = 3 * DAY_MS;
const MIN_LOAD_INTERVAL_MS = 1000;

/**
 * Knows how much the club has raised, and which teams are leading. The app of an administrator calculates this and
 * stores it in a file. All other members only read the file.
 */
@Service()
export class FundraisingLeaderboardService {
  private readonly rights = inject(RightsService).rights;
  private readonly account = inject(UserAccountService);
  private readonly files = inject(SiteFilesReader);
  private readonly labels = inject(ContactLabelService);
  private readonly members = inject(MembersService);
  private readonly rewards = inject(RewardsService);
  private readonly saveJson = inject(SaveJsonService);

  private readonly paymentData = new BehaviorSubject<Partial<LeaderboardPayments>>({});
  /** Emits the results, or an empty object if there are none. */
  readonly paymentDataObs: Observable<Partial<LeaderboardPayments>> = this.paymentData.asObservable();
  /** True once the results have loaded, undefined while they are loading, and false if that failed. */
  readonly hasLoaded = signal<Loadable<true>>(undefined);

  private currentUser?: CurrentUser;
  private currentClub?: ClubRecord;
  private contactLabels?: ContactLabel[];
  private loadedClub?: { club: ClubRecord; labels: ContactLabel[] };
  private lastPaymentObj?: { club: string; paymentsObj: Partial<LeaderboardPayments> };
  private readonly recentlyLoadedClubs = new Set<string>();
  private clubSubscription?: Subscription;

  /**
   * Loads the results of the current club, and loads them again when the person changes to another club. Call
   * `unSubs()` to end this.
   */
  getSubs(member: CurrentUser, force = false): void {
    this.currentUser = member;
    if (this.clubSubscription) return this.loadIfChanged(force);

    this.clubSubscription = combineLatest([
      this.labels.currentContactLabels,
      this.account.clubService.currentClub,
    ]).subscribe(([labels, club]) => {
      const isOtherClub = this.currentClub && club.club !== this.currentClub.club;
      if (isOtherClub) {
        this.forgetClub();
      }
      if (club.club && labels?.length) {
        this.loadedClub = { club, labels };
      }
      this.loadIfChanged(force);
    });
  }

  /** Removes the results of the previous club. They are loaded again if the user returns to it. */
  private forgetClub(): void {
    this.currentClub = undefined;
    this.loadedClub = undefined;
    this.paymentData.next({});
    this.hasLoaded.set(undefined);
  }

  unSubs(): void {
    this.clubSubscription?.unsubscribe();
    this.clubSubscription = undefined;
  }

  /**
   * Loads the results of a club when its teams and the user's record have arrived, and again if its target or start
   * date changes.
   */
  private loadIfChanged(force: boolean): void {
    if (!this.loadedClub) return;

    const { club, labels } = this.loadedClub;
    const isSameClub = club.club === this.currentClub?.club;
    const isUnchanged = isSameClub && isForCurrentGoal(club, goalOf(this.currentClub));
    // After a change of club, the teams of the previous club are still there for a moment.
    const hasPreviousTeams = !isSameClub && labels === this.contactLabels;
    const areTeamsOfUser = labels[0]?.addressBookId === this.currentUser?.addressBookId;
    if (isUnchanged || hasPreviousTeams || !areTeamsOfUser) return;

    this.currentClub = club;
    this.contactLabels = labels;
    this.lastPaymentObj = undefined;
    void this.getPayments(force);
  }

  /** Publishes the results of the current club. Loads them if necessary, but at most once a second. */
  async getPayments(force = false): Promise<void> {
    const club = this.currentClub;
    if (!club) return this.paymentData.next({});
    if (!rewardsSettingsOf(club)) return this.publishPayments({});
    if (this.lastPaymentObj?.club === club.club) return this.publishPayments(this.lastPaymentObj.paymentsObj);
    if (this.recentlyLoadedClubs.has(club.club)) return;

    this.recentlyLoadedClubs.add(club.club);
    setTimeout(() => this.recentlyLoadedClubs.delete(club.club), MIN_LOAD_INTERVAL_MS);
    await this.loadPayments(club, force);
  }

  /** Reads the stored results. An administrator's app calculates them again if they are outdated. */
  private async loadPayments(club: ClubRecord, force: boolean): Promise<void> {
    let fileText = '';
    try {
      fileText = await this.files.readText(club, LEADERBOARD_FILE);
    } catch (error) {
      if (!isFileMissingError(error)) return this.markAsFailed(club);
    }
    if (club !== this.currentClub) return;

    const file = parseLeaderboard(fileText);
    if (file?.leaderboard) {
      this.publishPayments(file.leaderboard);
    }

    const needsUpdate = this.rights().clubAdmin && isOutdated(file, club);
    const isForced = file && force;
    if (needsUpdate || isForced) {
      await this.buildPaymentsObj();
    } else if (!file?.leaderboard) {
      this.rememberPayments(club, {});
    }
  }

  retry(): void {
    this.recentlyLoadedClubs.clear();
    this.hasLoaded.set(undefined);
    void this.getPayments();
  }

  readonly initialiseWeeklyPayments = weeklyBuckets;
  readonly processPayments = roundAndSortBuckets;

  initializeMonthlyPayments(): PaymentBucket[] {
    const club = this.currentClub;
    if (!club) return [];
    const startDate = rewardsSettingsOf(club)?.fundraisingDate || club.createdDateTimestamp;
    return monthlyBuckets(startDate);
  }

  /** Calculates the results, shows them, and stores them for the other members. */
  private async buildPaymentsObj(): Promise<void> {
    const [club, labels, user] = [this.currentClub, this.contactLabels, this.currentUser];
    if (!club || !labels || !user) return;

    const { fundraisingDate = club.createdDateTimestamp, target } = rewardsSettingsOf(club) ?? {};
    const [members, summary] = await Promise.all([
      this.members.getMembers(),
      firstValueFrom(this.rewards.getManagerSummary(fundraisingDate)).catch(() => undefined),
    ]);
    if (!members || !summary) return this.markAsFailed(club);
    if (club !== this.currentClub) return;

    const weeks = this.initialiseWeeklyPayments();
    const months = this.initializeMonthlyPayments();
    const payments = leaderboard(summary.rewardConversions, members, labels, target, weeks, months);
    this.rememberPayments(club, payments);
    await this.storePayments(payments, club, user);
  }

  private async storePayments(
    payments: LeaderboardPayments,
    club: ClubRecord,
    user: CurrentUser,
  ): Promise<void> {
    const file: LeaderboardData = { leaderboard: payments, timestamp: Date.now(), ...goalOf(club) };
    const saving = this.saveJson.save(user.userAccountId, club.addressBookId, file, LEADERBOARD_FILE);
    await firstValueFrom(saving).catch((error: unknown) =>
      console.warn('The leaderboard was not stored', error),
    );
  }

  private rememberPayments({ club }: ClubRecord, paymentsObj: Partial<LeaderboardPayments>): void {
    this.lastPaymentObj = { club, paymentsObj };
    this.publishPayments(paymentsObj);
  }

  private publishPayments(payments: Partial<LeaderboardPayments>): void {
    this.paymentData.next(payments);
    this.hasLoaded.set(true);
  }

  /** Marks the results as failed, unless there are earlier ones to show. */
  private markAsFailed(club: ClubRecord): void {
    const isStillLoading = this.hasLoaded() === undefined;
    if (club === this.currentClub && isStillLoading) {
      this.hasLoaded.set(false);
    }
  }
}

type FundraisingGoal = Pick<LeaderboardData, 'fundraisingDate' | 'target'>;

function goalOf(club?: ClubRecord): Required<FundraisingGoal> {
  const settings = club && rewardsSettingsOf(club);
  const { fundraisingDate = 0, target = 0 } = settings ?? {};
  return { fundraisingDate, target };
}

/** Whether the results are for the club's current target and start date. Older files don't contain these. */
function isForCurrentGoal(club: ClubRecord, { fundraisingDate, target }: FundraisingGoal): boolean {
  const currentGoal = goalOf(club);
  const isSameDate = (fundraisingDate ?? currentGoal.fundraisingDate) === currentGoal.fundraisingDate;
  const isSameTarget = (target ?? currentGoal.target) === currentGoal.target;
  return isSameDate && isSameTarget;
}

function isOutdated(file: LeaderboardData | undefined, club: ClubRecord): boolean {
  if (!file?.leaderboard) return true;
  const age = Date.now() - (file.timestamp ?? 0);
  return age > MAX_LEADERBOARD_AGE_MS || !isForCurrentGoal(club, file);
}

function parseLeaderboard(fileText: string): LeaderboardData | undefined {
  if (!fileText) return undefined;
  try {
    return JSON.parse(fileText) as LeaderboardData;
  } catch {
    return undefined;
  }
}
