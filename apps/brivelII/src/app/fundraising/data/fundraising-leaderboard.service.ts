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
import { rewardsOf, RewardsService } from './rewards.service';

const FILE = 'leaderboard.json';
const THREE_DAYS = 3 * DAY_MS;
const GUARD = 1000;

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
  readonly isKnown = signal<Loadable<true>>(undefined);

  private currentUser?: CurrentUser;
  private currentClub?: ClubRecord;
  private contactLabels?: ContactLabel[];
  private latest?: { club: ClubRecord; labels: ContactLabel[] };
  private lastPaymentObj?: { club: string; paymentsObj: Partial<LeaderboardPayments> };
  private readonly guarded = new Set<string>();
  private following?: Subscription;

  /** Loads the results of the current club, and loads them again when the person changes to another club. */
  getSubs(member: CurrentUser, force = false): void {
    this.currentUser = member;
    if (this.following) return this.takeOver(force);
    this.following = combineLatest([
      this.labels.currentContactLabels,
      this.account.clubService.currentClub,
    ]).subscribe(([labels, club]) => {
      if (this.currentClub && club.club !== this.currentClub.club) {
        // The results of the previous club are removed, and loaded again if the user returns to it.
        this.currentClub = undefined;
        this.latest = undefined;
        this.paymentData.next({});
        this.isKnown.set(undefined);
      }
      if (club.club && labels?.length) {
        this.latest = { club, labels };
      }
      this.takeOver(force);
    });
  }

  unSubs(): void {
    this.following?.unsubscribe();
    this.following = undefined;
  }

  /**
   * Loads the results of a club when its teams and the user's record have arrived, and again if its target or start
   * date changes.
   */
  private takeOver(force: boolean): void {
    const { club, labels = [] } = this.latest ?? {};
    if (!club) return;

    const isKnown = club.club === this.currentClub?.club;
    if (isKnown ? isFor(club, aimOf(this.currentClub)) : labels === this.contactLabels) return;
    if (labels[0]?.addressBookId !== this.currentUser?.addressBookId) return;

    this.currentClub = club;
    this.contactLabels = labels;
    this.lastPaymentObj = undefined;
    void this.getPayments(force);
  }

  async getPayments(force = false): Promise<void> {
    const club = this.currentClub;
    if (!club) return this.paymentData.next({});
    if (!rewardsOf(club)) return this.show({});
    if (this.lastPaymentObj?.club === club.club) return this.show(this.lastPaymentObj.paymentsObj);
    if (this.guarded.has(club.club)) return;

    this.guarded.add(club.club);
    setTimeout(() => this.guarded.delete(club.club), GUARD);

    let text = '';
    try {
      text = await this.files.readText(club, FILE);
    } catch (failure) {
      if (!isFileMissingError(failure)) return this.fail(club);
    }
    if (club !== this.currentClub) return;

    const data = parse(text);
    if (data?.leaderboard) {
      this.show(data.leaderboard);
    }
    const isRecent = (data?.timestamp ?? 0) >= Date.now() - THREE_DAYS;
    const isOld = !data?.leaderboard || !isRecent || !isFor(club, data);
    if ((this.rights().clubAdmin && isOld) || (data && force)) {
      await this.buildPaymentsObj();
    } else if (!data?.leaderboard) {
      this.keep(club, {});
    }
  }

  /** Tries again after an error. */
  lookAgain(): void {
    this.guarded.clear();
    this.isKnown.set(undefined);
    void this.getPayments();
  }

  readonly initialiseWeeklyPayments = weeklyBuckets;
  readonly processPayments = roundAndSortBuckets;

  initializeMonthlyPayments(): PaymentBucket[] {
    const club = this.currentClub;
    return club ? monthlyBuckets(rewardsOf(club)?.fundraisingDate || club.createdDateTimestamp) : [];
  }

  private async buildPaymentsObj(): Promise<void> {
    const [club, labels, user] = [this.currentClub, this.contactLabels, this.currentUser];
    if (!club || !labels || !user) return;

    const { fundraisingDate = club.createdDateTimestamp, target } = rewardsOf(club) ?? {};
    const [members, summary] = await Promise.all([
      this.members.getMembers(),
      firstValueFrom(this.rewards.getManagerSummary(fundraisingDate)).catch(() => undefined),
    ]);
    if (!members || !summary) return this.fail(club);
    if (club !== this.currentClub) return;

    const weeks = this.initialiseWeeklyPayments();
    const months = this.initializeMonthlyPayments();
    const payments = leaderboard(summary.rewardConversions, members, labels, target, weeks, months);
    this.keep(club, payments);
    const file: LeaderboardData = { leaderboard: payments, timestamp: Date.now(), ...aimOf(club) };
    await firstValueFrom(this.saveJson.save(user.userAccountId, club.addressBookId, file, FILE)).catch(
      (error: unknown) => console.warn('The leaderboard was not kept', error),
    );
  }

  private keep({ club }: ClubRecord, paymentsObj: Partial<LeaderboardPayments>): void {
    this.lastPaymentObj = { club, paymentsObj };
    this.show(paymentsObj);
  }

  private show(payments: Partial<LeaderboardPayments>): void {
    this.paymentData.next(payments);
    this.isKnown.set(true);
  }

  /** Marks the results as failed, unless there are earlier ones to show. */
  private fail(club: ClubRecord): void {
    if (club === this.currentClub) {
      this.isKnown.update((isKnown) => isKnown ?? false);
    }
  }
}

type Aim = Pick<LeaderboardData, 'fundraisingDate' | 'target'>;

function aimOf(club?: ClubRecord): Required<Aim> {
  const { fundraisingDate = 0, target = 0 } = (club && rewardsOf(club)) ?? {};
  return { fundraisingDate, target };
}

/** Whether the results are for the club's current target and start date. Older files don't contain these. */
function isFor(club: ClubRecord, { fundraisingDate, target }: Aim): boolean {
  const now = aimOf(club);
  return (
    (fundraisingDate ?? now.fundraisingDate) === now.fundraisingDate && (target ?? now.target) === now.target
  );
}

function parse(text: string): LeaderboardData | undefined {
  try {
    return text ? (JSON.parse(text) as LeaderboardData) : undefined;
  } catch {
    return undefined;
  }
}
