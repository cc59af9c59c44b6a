import { inject, Injectable, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { MembersService } from '@app/contacts/data/members.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { SaveJsonService } from '@app/website/data/save-json.service';
import { isFileMissingError, SiteFilesReader } from '@app/website/data/site-files';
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
import { DAY_MS } from '@common/time';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { BehaviorSubject, combineLatest, firstValueFrom, type Observable, type Subscription } from 'rxjs';
import { RewardsService, rewardsSettingsOf } from './rewards.service';

const LEADERBOARD_FILE = 'leaderboard.json';
const MAX_LEADERBOARD_AGE_MS = 3 * DAY_MS;
const MIN_LOAD_INTERVAL_MS = 1000;

/**
 * Knows how much the club has raised, and which teams are leading. The app of an administrator calculates this and
 * stores it in a file. All other members only read the file.
 */
@Injectable({ providedIn: 'root' })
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

  /** Loads the results of the current club, and loads them again when the person changes to another club. */
  getSubs(member: CurrentUser, force = false): void {
    this.currentUser = member;
    if (this.clubSubscription) return this.updateClub(force);
    this.clubSubscription = combineLatest([
      this.labels.currentContactLabels,
      this.account.clubService.currentClub,
    ]).subscribe(([labels, club]) => {
      if (this.currentClub && club.club !== this.currentClub.club) {
        // The results of the previous club are removed, and loaded again if the user returns to it.
        this.currentClub = undefined;
        this.loadedClub = undefined;
        this.paymentData.next({});
        this.hasLoaded.set(undefined);
      }
      if (club.club && labels?.length) {
        this.loadedClub = { club, labels };
      }
      this.updateClub(force);
    });
  }

  unSubs(): void {
    this.clubSubscription?.unsubscribe();
    this.clubSubscription = undefined;
  }

  /**
   * Loads the results of a club when its teams and the user's record have arrived, and again if its target or start
   * date changes.
   */
  private updateClub(force: boolean): void {
    const { club, labels = [] } = this.loadedClub ?? {};
    if (!club) return;

    const isKnown = club.club === this.currentClub?.club;
    if (isKnown ? isForCurrentGoal(club, goalOf(this.currentClub)) : labels === this.contactLabels) return;
    if (labels[0]?.addressBookId !== this.currentUser?.addressBookId) return;

    this.currentClub = club;
    this.contactLabels = labels;
    this.lastPaymentObj = undefined;
    void this.getPayments(force);
  }

  async getPayments(force = false): Promise<void> {
    const club = this.currentClub;
    if (!club) return this.paymentData.next({});
    if (!rewardsSettingsOf(club)) return this.publishPayments({});
    if (this.lastPaymentObj?.club === club.club) return this.publishPayments(this.lastPaymentObj.paymentsObj);
    if (this.recentlyLoadedClubs.has(club.club)) return;

    this.recentlyLoadedClubs.add(club.club);
    setTimeout(() => this.recentlyLoadedClubs.delete(club.club), MIN_LOAD_INTERVAL_MS);

    let text = '';
    try {
      text = await this.files.readText(club, LEADERBOARD_FILE);
    } catch (failure) {
      if (!isFileMissingError(failure)) return this.markAsFailed(club);
    }
    if (club !== this.currentClub) return;

    const data = parseLeaderboard(text);
    if (data?.leaderboard) {
      this.publishPayments(data.leaderboard);
    }
    const isRecent = (data?.timestamp ?? 0) >= Date.now() - MAX_LEADERBOARD_AGE_MS;
    const isOld = !data?.leaderboard || !isRecent || !isForCurrentGoal(club, data);
    if ((this.rights().clubAdmin && isOld) || (data && force)) {
      await this.buildPaymentsObj();
    } else if (!data?.leaderboard) {
      this.rememberPayments(club, {});
    }
  }

  /** Tries again after an error. */
  retry(): void {
    this.recentlyLoadedClubs.clear();
    this.hasLoaded.set(undefined);
    void this.getPayments();
  }

  readonly initialiseWeeklyPayments = weeklyBuckets;
  readonly processPayments = roundAndSortBuckets;

  initializeMonthlyPayments(): PaymentBucket[] {
    const club = this.currentClub;
    return club ? monthlyBuckets(rewardsSettingsOf(club)?.fundraisingDate || club.createdDateTimestamp) : [];
  }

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
    const file: LeaderboardData = { leaderboard: payments, timestamp: Date.now(), ...goalOf(club) };
    await firstValueFrom(
      this.saveJson.save(user.userAccountId, club.addressBookId, file, LEADERBOARD_FILE),
    ).catch((error: unknown) => console.warn('The leaderboard was not kept', error));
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
    if (club === this.currentClub) {
      this.hasLoaded.update((isKnown) => isKnown ?? false);
    }
  }
}

type FundraisingGoal = Pick<LeaderboardData, 'fundraisingDate' | 'target'>;

function goalOf(club?: ClubRecord): Required<FundraisingGoal> {
  const { fundraisingDate = 0, target = 0 } = (club && rewardsSettingsOf(club)) ?? {};
  return { fundraisingDate, target };
}

/** Whether the results are for the club's current target and start date. Older files don't contain these. */
function isForCurrentGoal(club: ClubRecord, { fundraisingDate, target }: FundraisingGoal): boolean {
  const now = goalOf(club);
  return (
    (fundraisingDate ?? now.fundraisingDate) === now.fundraisingDate && (target ?? now.target) === now.target
  );
}

function parseLeaderboard(text: string): LeaderboardData | undefined {
  try {
    return text ? (JSON.parse(text) as LeaderboardData) : undefined;
  } catch {
    return undefined;
  }
}
