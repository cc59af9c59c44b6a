import { inject, Injectable } from '@angular/core';
import { ProductType } from '@common/product-type';
import type { AddressLabel, Contact, MembershipCheck } from '@common/wire/contacts';
import type { Product } from '@common/wire/payments/products';
import { ClubProductsService } from '../../products/data/club-products.service';
import { isForChild, liveLabelIds } from '../../products/data/offered-products';
import { MembershipStatusService } from './membership-status.service';

/** What a member's details show about their membership. */
export interface MemberRequirements {
  checkedMembership?: MembershipCheck;
  /** The memberships that the member's own teams require. */
  products: Product[];
}

export interface TeamRequirements {
  products: Product[];
  members: ReadonlyMap<number, MemberRequirements>;
}

/** Adds the status of the membership to a member. */
export function withCheckedMembership(contact: Contact, requirements: TeamRequirements | undefined): Contact {
  const found = requirements?.members.get(contact.userAccountId);
  return found ? { ...contact, checkedMembership: found.checkedMembership } : contact;
}

/** Finds out which memberships a team requires, and which members have them. */
@Injectable({ providedIn: 'root' })
export class TeamRequirementsService {
  private readonly cps = inject(ClubProductsService);
  private readonly memberships = inject(MembershipStatusService);

  async getRequirements(contactLabelIds: readonly number[], contacts: Contact[]): Promise<TeamRequirements> {
    const clubSeason = await this.cps.getLatestClubSeason();
    const [required, all, checked] = await Promise.all([
      clubSeason && this.cps.getSeasonRequiredProducts(clubSeason.clubSeasonId),
      this.cps.getCurrentClubSeasonProducts(),
      this.memberships.checkTeamListMemberships(contacts),
    ]);
    const links = (required && required.stripeProductLabels) || [];
    const requiredBy = (teams: ReadonlySet<number>) => {
      const own = links.filter(({ contactLabelId }) => teams.has(contactLabelId));
      const ids = new Set(own.map(({ stripeProductId }) => stripeProductId));
      return (all || []).filter(
        ({ stripeProductId, stripeProductTypeId, deletedTimestamp }) =>
          ids.has(stripeProductId) &&
          stripeProductTypeId === ProductType.Membership &&
          deletedTimestamp === -1,
      );
    };
    // The team's requirements are for players, and not for parents or coaches.
    const isOnlyManager = ({ clubRole }: AddressLabel) => clubRole.isManager && !clubRole.isPlayer;
    const ownTeams = ({ addressLabels = [] }: Contact) =>
      liveLabelIds(addressLabels.filter((place) => !isForChild(place) && !isOnlyManager(place)));
    return {
      products: requiredBy(new Set(contactLabelIds)),
      members: new Map(
        checked.map((member) => [
          member.userAccountId,
          { checkedMembership: member.checkedMembership, products: requiredBy(ownTeams(member)) },
        ]),
      ),
    };
  }
}
