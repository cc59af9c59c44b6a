import { computed, inject, linkedSignal, Service, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { firstDefinedValue } from '@common/loadable';
import {
  isInCurrentSeason,
  isLive,
  labelsById,
  managerLabelIds,
  treasurerLabelIds,
  withDescendantLabels,
} from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';
import { map } from 'rxjs';

export const feeKinds = [
  'individuals',
  'memberships',
  'matchFee',
  'training',
  'social',
  'fine',
  'donation',
  'fixed',
  'passes',
] as const;
export type FeeKind = (typeof feeKinds)[number];
export type FeeFilter = 'all' | 'matchFee' | 'ticket' | 'membership';

/**
 * Stands for the whole club, in place of a team's id. For managers without access to all payments, it means all of
 * their teams.
 */
export const WHOLE_CLUB = -1;

/** The data that the pages for team payments share: the user's teams and the selected one. */
@Service()
export class TeamPaymentsService {
  private readonly labelService = inject(ContactLabelService);
  private readonly navigation = inject(NavController);
  private readonly account = inject(UserAccountService);
  private readonly resolution = inject(ResolutionService);
  private readonly rights = inject(RightsService).rights;

  /** The id of the team that was opened last. */
  private readonly lastTeamId = signal(0);
  private readonly club = toSignal(inject(ClubService).currentClub.pipe(map(({ club }) => club)), {
    requireSync: true,
  });
  /** The ids of the passes in the filter, or undefined if the user hasn't chosen any in this club yet. */
  readonly passProductFilterIds = linkedSignal<string, number[] | undefined>({
    source: this.club,
    computation: () => undefined,
  });
  /** The filter for the list of unpaid fees. */
  readonly paymentType = linkedSignal<string, FeeFilter | undefined>({
    source: this.club,
    computation: () => undefined,
  });

  /** Whether the user manages the payments of the whole club. */
  readonly isTreasurer = computed(() => this.rights().canManagePayments);
  private readonly labels = toSignal(this.labelService.allContactLabels);
  private readonly user = toSignal(this.account.currentUser, { requireSync: true });
  private readonly loadedRights = toSignal(inject(RightsService).loadedRights);
  /** The teams and groups whose members the user can charge, or undefined until they have loaded. */
  private readonly chargeableLabels = computed(() => {
    const labels = this.labels();
    const rights = this.loadedRights();
    if (!labels || !rights) return undefined;

    const currentLabels = labels.filter((label) => isLive(label) && isInCurrentSeason(label));
    if (rights.canManagePayments) return currentLabels;

    const { addressLabels } = this.user();
    const allLabels = labelsById(labels);
    const treasurerIds = rights.noPayments ? [] : treasurerLabelIds(addressLabels, allLabels);
    const managedIds = [...managerLabelIds(addressLabels), ...treasurerIds];
    const idsWithTeamsBelow = withDescendantLabels(managedIds, allLabels);
    return currentLabels.filter(({ contactLabelId }) => idsWithTeamsBelow.has(contactLabelId));
  });
  /** The ids of the teams and groups whose members the user can charge. */
  readonly chargeableLabelIds = computed(
    () => new Set(this.chargeableLabels()?.map(({ contactLabelId }) => contactLabelId)),
  );
  private readonly teams = computed(() => this.chargeableLabels()?.filter(({ displayTeam }) => displayTeam));
  /** The teams whose payments the user can see. */
  readonly teamsIManage = computed(() => this.teams() ?? []);
  readonly isReady = computed(() => !!this.teams());
  /** Whether the user has no access to the payments of any team. */
  readonly hasNoAccess = computed(() => this.isReady() && !this.isTreasurer() && !this.teamsIManage().length);

  /**
   * Returns the id of the team that a page should show. A link may contain the id of a team that the user can't see. In
   * that case, the page shows their own teams.
   */
  visibleTeamId(requestedTeamId: number): number {
    const teams = this.teamsIManage();
    const canSeeTeam = teams.some((team) => team.contactLabelId === requestedTeamId);
    if (canSeeTeam) return requestedTeamId;

    const [firstTeam] = teams;
    const hasOnlyOneTeam = teams.length === 1 && !this.isTreasurer();
    return firstTeam && hasOnlyOneTeam ? firstTeam.contactLabelId : WHOLE_CLUB;
  }

  /** Opens the page for a type of fee, with the team that was opened last. */
  async loadFees(kind: FeeKind): Promise<void> {
    // The user's teams are only known when all teams of the club have loaded.
    await firstDefinedValue(this.labelService.allContactLabels);
    const teamId = this.visibleTeamId(this.lastTeamId());
    await this.navigation.navigateForward(this.pageUrl(kind, teamId));
  }

  /** Shows another team on the page that is already open. */
  async changeTeam(kind: FeeKind, contactLabelId: number): Promise<void> {
    this.lastTeamId.set(contactLabelId);
    const url = this.pageUrl(kind, contactLabelId);
    await this.navigation.navigateForward(url, { animated: false, replaceUrl: true });
  }

  /** Opens the payments for an event. */
  async openReview(kind: FeeKind, contactLabelId: number, eventFixtureId: number): Promise<void> {
    const teamUrl = this.pageUrl(kind, contactLabelId);
    await this.navigation.navigateForward(`${teamUrl}/review/${eventFixtureId}`);
  }

  /** Opens a member with their payments. */
  async openMember(kind: FeeKind, contactLabelId: number, { userAccountId }: Contact): Promise<void> {
    const teamUrl = this.pageUrl(kind, contactLabelId);
    await this.navigation.navigateForward(`${teamUrl}/${userAccountId}`);
  }

  /** The URL of a team's fees. On a wide screen, these pages open beside the list of fees. */
  private pageUrl(kind: FeeKind, contactLabelId: number): string {
    const wideScreenPrefix = this.resolution.isMobileResolution ? '' : 'md/';
    return `/app/teamPayments/${wideScreenPrefix}${kind}/${contactLabelId}`;
  }
}
