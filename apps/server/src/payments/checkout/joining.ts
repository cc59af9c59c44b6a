import type { UserTeams } from '@common/wire/payments/checkout';
import type { InvoiceProduct } from '@common/wire/payments/invoices';
import { member as memberDoor, team } from '../../contacts/record-access';
import { bringGuardians, putOn } from '../../contacts/roles';
import type { Session, UntrustedId } from '../../handlers';
import type { World } from '../../world';
import type { StoredInvoice } from '../invoices/ledger';
import { shopOf } from '../products/shop';

/** The teams that people want to join with a payment, as the request names them. */
export type RequestedTeams = readonly {
  userAccountId: UntrustedId | number;
  teams: readonly (UntrustedId | number)[];
}[];

/** Somebody’s place on a team. */
export interface TeamPlace {
  userAccountId: number;
  teamId: number;
}

/** Checks the chosen teams. Returns an empty object if there are none. */
export function checkRequestedTeams(
  wishes: RequestedTeams | undefined,
  session: Session,
): { userTeams?: UserTeams } {
  if (!wishes?.length) return {};
  const userTeams = wishes.map((one) => ({
    userAccountId: memberDoor(session, one.userAccountId, 'see').userAccountId,
    teams: one.teams.map((id) => team(session, id, 'see').teamId),
  }));
  return { userTeams };
}

export const isOnTeam = (world: World, club: string, { userAccountId, teamId }: TeamPlace): boolean =>
  !!world
    .membership(club, userAccountId)
    // Guardians don’t count, because they are only on the team for their children.
    ?.roles.some((role) => role.teamId === teamId && role.name !== 'Guardian');

export function addPlayerToTeam(world: World, club: string, place: TeamPlace): void {
  const member = world.membership(club, place.userAccountId);
  if (!member || isOnTeam(world, club, place)) return;
  putOn(world, member, place.teamId, PLAYER_ROLE);
  bringGuardians(world, member, place.teamId);
}

const PLAYER_ROLE = { clubRoleId: 0, name: 'Player', isManager: false, isPlayer: true };

/**
 * Adds people to the teams that come with a paid invoice. They can only join teams that the product offers, and only
 * the payer’s family can join. `known` are the teams that they have already joined with the same plan. If they were
 * removed from one since, they stay off. Returns the new places.
 */
export function joinPurchasedTeams(
  world: World,
  club: string,
  invoice: StoredInvoice,
  known: readonly TeamPlace[],
): TeamPlace[] {
  const { userTeams, invoiceProducts, userAccountId: debtor, paidById } = invoice;
  const payer = paidById || debtor;
  const places: TeamPlace[] = [];
  const offered = new Set(invoiceProducts.flatMap((line) => offeredTeamIds(world, club, line)));
  for (const { userAccountId, teams } of userTeams?.length
    ? userTeams
    : teamsWithoutChoice(world, club, invoice)) {
    const had = new Set(known.flatMap((one) => (one.userAccountId === userAccountId ? one.teamId : [])));
    const member = world.membership(club, userAccountId);
    const isFamily = userAccountId === payer || member?.guardianIds.includes(payer);
    for (const teamId of member && isFamily ? new Set(teams) : []) {
      if (!member || !offered.has(teamId) || had.has(teamId)) continue;
      const place = { userAccountId, teamId };
      places.push(place);
      addPlayerToTeam(world, club, place);
    }
  }
  return places;
}

/** If a product offers only one team, the buyer doesn’t have to choose it. */
function teamsWithoutChoice(world: World, club: string, invoice: StoredInvoice): UserTeams {
  const { stripeInvoiceItems, userAccountId: payer } = invoice;
  return stripeInvoiceItems.flatMap(({ userAccountId: id, stripeInvoiceProduct: line }) => {
    if (line.boughtContactLabelIds?.length !== 1) return [];
    const teams = offeredTeamIds(world, club, line).filter((teamId) => teamId > 0);
    return { userAccountId: id > 0 ? id : payer, teams };
  });
}

/** The teams that a product offers. The club may have decided that buyers also join the group above. */
function offeredTeamIds(
  world: World,
  club: string,
  { stripeProductId, boughtContactLabelIds = [] }: InvoiceProduct,
): number[] {
  const product = shopOf(world)(club).findSoldProduct(stripeProductId);
  if (!product?.displayOptions?.joinOnPurchase?.joinParentGroup) return boughtContactLabelIds;
  return boughtContactLabelIds.flatMap((id) => [id, world.teams.get(id)?.parentId ?? 0]);
}
