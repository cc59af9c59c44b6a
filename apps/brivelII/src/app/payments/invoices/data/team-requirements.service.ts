import { inject, Service } from '@angular/core';
import { ProductType } from '@common/product-type';
import type { Contact, MembershipCheck } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import { ClubProductsService } from '../../products/data/club-products.service';
import { getTeamIds, isInTeamAsParent } from '../../products/data/offered-products';
import { MembershipStatusService } from './membership-status.service';

/** What a member's details show about their membership. */
export interface MemberRequirements {
  checkedMembership?: MembershipCheck;
  /** The memberships that the member's own teams require. */
  products: Product[];
}

export interface TeamRequirements {
  /** The memberships that the team requires. */
  products: Product[];
  /** What each member needs, by their id. */
  members: ReadonlyMap<number, MemberRequirements>;
}

/** Adds the status of the membership to a member. */
export function withCheckedMembership(contact: Contact, requirements: TeamRequirements | undefined): Contact {
  const memberRequirements = requirements?.members.get(contact.userAccountId);
  if (!memberRequirements) return contact;
  return { ...contact, checkedMembership: memberRequirements.checkedMembership };
}

/** Finds out which memberships a team requires, and which members have them. */
@Service()
export class TeamRequirementsService {
  private readonly products = inject(ClubProductsService);
  private readonly membershipStatus = inject(MembershipStatusService);

  async getRequirements(contactLabelIds: readonly number[], contacts: Contact[]): Promise<TeamRequirements> {
    const clubSeason = await this.products.getLatestClubSeason();
    const [requiredProducts, seasonProducts, checkedMembers] = await Promise.all([
      clubSeason && this.products.getSeasonRequiredProducts(clubSeason.clubSeasonId),
      this.products.getCurrentClubSeasonProducts(),
      this.membershipStatus.checkTeamListMemberships(contacts),
    ]);
    const requirements = requiredProducts ? requiredProducts.stripeProductLabels : [];
    const memberships = (seasonProducts || []).filter(
      (product) => product.stripeProductTypeId === ProductType.Membership && product.deletedTimestamp === -1,
    );
    const requiredBy = (teamIds: ReadonlySet<number>) => {
      const teamRequirements = requirements.filter(({ contactLabelId }) => teamIds.has(contactLabelId));
      const requiredIds = new Set(teamRequirements.map(({ stripeProductId }) => stripeProductId));
      return memberships.filter(({ stripeProductId }) => requiredIds.has(stripeProductId));
    };
    const members = checkedMembers.map((member) => {
      const { userAccountId, checkedMembership } = member;
      return [userAccountId, { checkedMembership, products: requiredBy(playedTeamIds(member)) }] as const;
    });
    return { products: requiredBy(new Set(contactLabelIds)), members: new Map(members) };
  }
}

/** The teams whose requirements apply to a member. These are for players, and not for parents or coaches. */
function playedTeamIds({ addressLabels = [] }: Contact): Set<number> {
  const playerAssignments = addressLabels.filter((assignment) => {
    const { isManager, isPlayer } = assignment.clubRole;
    const isOnlyManager = isManager && !isPlayer;
    return !isInTeamAsParent(assignment) && !isOnlyManager;
  });
  return getTeamIds(playerAssignments);
}
