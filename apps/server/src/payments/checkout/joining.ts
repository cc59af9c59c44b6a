import type { UserTeams } from '@common/wire/payments/checkout';
import type { InvoiceProduct } from '@common/wire/payments/invoices';
import { addGuardiansToTeam, putOnTeam } from '../../contacts/joining-team';
import { member as openMember, team as openTeam } from '../../contacts/record-access';
import type { Session, UntrustedId } from '../../handlers';
import type { World } from '../../world';
import type { StoredInvoice } from '../invoices/ledger';
import { shopOf } from '../products/shop';

/** The teams that people want to join when they pay. The ids come from a request and aren’t checked yet. */
export type RequestedTeams = readonly {
  userAccountId: UntrustedId | number;
  teams: readonly (UntrustedId | number)[];
}[];

export interface TeamPlace {
  userAccountId: number;
  teamId: number;
}

/** Checks that the people and teams in a request exist. Returns an empty object if nobody wants to join a team. */
export function checkRequestedTeams(
  requestedTeams: RequestedTeams | undefined,
  session: Session,
): { userTeams?: UserTeams } {
  if (!requestedTeams?.length) return {};

  const userTeams = requestedTeams.map(({ userAccountId, teams }) => ({
    userAccountId: openMember(session, userAccountId, 'see').userAccountId,
    teams: teams.map((id) => openTeam(session, id, 'see').teamId),
  }));
  return { userTeams };
}

export function isOnTeam(world: World, club: string, { userAccountId, teamId }: TeamPlace): boolean {
  const roles = world.membership(club, userAccountId)?.roles ?? [];
  // Guardians don’t count, because they are only on the team for their children.
  return roles.some((role) => role.teamId === teamId && role.name !== 'Guardian');
}

/** Adds a player to a team, and their guardians with them. */
export function addPlayerToTeam(world: World, club: string, place: TeamPlace): void {
  const member = world.membership(club, place.userAccountId);
  if (!member || isOnTeam(world, club, place)) return;

  putOnTeam(world, member, place.teamId, PLAYER_ROLE);
  addGuardiansToTeam(world, member, place.teamId);
}

const PLAYER_ROLE = { clubRoleId: 0, name: 'Player', isManager: false, isPlayer: true };

/**
 * Adds the buyers to the teams that come with an invoice, and returns their new places. Leaves out `earlierPlaces`,
 * because the club may have removed a buyer from one of these teams.
 */
export function joinPurchasedTeams(
  world: World,
  club: string,
  invoice: StoredInvoice,
  earlierPlaces: readonly TeamPlace[],
): TeamPlace[] {
  const payerId = invoice.paidById || invoice.userAccountId;
  const offeredTeams = new Set(
    invoice.invoiceProducts.flatMap((product) => offeredTeamIds(world, club, product)),
  );
  const chosenTeams = invoice.userTeams?.length
    ? invoice.userTeams
    : teamsWithoutChoice(world, club, invoice);

  const newPlaces: TeamPlace[] = [];
  for (const { userAccountId, teams } of chosenTeams) {
    const member = world.membership(club, userAccountId);
    const isFamily = userAccountId === payerId || member?.guardianIds.includes(payerId);
    if (!member || !isFamily) continue;

    const hadPlace = (teamId: number) =>
      earlierPlaces.some((place) => place.userAccountId === userAccountId && place.teamId === teamId);
    for (const teamId of new Set(teams)) {
      if (!offeredTeams.has(teamId) || hadPlace(teamId)) continue;

      const place = { userAccountId, teamId };
      newPlaces.push(place);
      addPlayerToTeam(world, club, place);
    }
  }
  return newPlaces;
}

/** Finds the teams that buyers join without choosing one, because the product offers only one team. */
function teamsWithoutChoice(world: World, club: string, invoice: StoredInvoice): UserTeams {
  return invoice.stripeInvoiceItems.flatMap(({ userAccountId, stripeInvoiceProduct: product }) => {
    const hasOneTeam = product.boughtContactLabelIds?.length === 1;
    if (!hasOneTeam) return [];

    const buyerId = userAccountId > 0 ? userAccountId : invoice.userAccountId;
    const teams = offeredTeamIds(world, club, product).filter((teamId) => teamId > 0);
    return { userAccountId: buyerId, teams };
  });
}

/**
 * The teams that a product offers. Buyers may also join the group to which the team belongs, if the club wants this.
 */
function offeredTeamIds(world: World, club: string, invoiceProduct: InvoiceProduct): number[] {
  const { stripeProductId, boughtContactLabelIds: teamIds = [] } = invoiceProduct;
  const product = shopOf(world)(club).findSoldProduct(stripeProductId);
  const joinsParentGroup = product?.displayOptions?.joinOnPurchase?.joinParentGroup;
  if (!joinsParentGroup) return teamIds;

  return teamIds.flatMap((teamId) => [teamId, world.teams.get(teamId)?.parentId ?? 0]);
}
