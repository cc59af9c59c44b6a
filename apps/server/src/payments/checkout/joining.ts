import { bringGuardians, putOn } from '../../contacts/roles';
import type { World } from '../../world';
import type { KeptInvoice } from '../invoices/ledger';

const player = { clubRoleId: 0, name: 'Player', isManager: false, isPlayer: true };

/**
 * Who has paid for a place on a team gets it, and a place that is there stays as it is. They join only teams to which what
 * they bought leads, and bring only their family.
 */
export function joinTeams(
  world: World,
  club: string,
  { userTeams = [], invoiceProducts, paidById = 0 }: KeptInvoice,
): void {
  const offered = new Set(invoiceProducts.flatMap(({ boughtContactLabelIds = [] }) => boughtContactLabelIds));
  for (const { userAccountId, teams } of userTeams) {
    const member = world.membership(club, userAccountId);
    const isFamily = userAccountId === paidById || member?.guardianIds.includes(paidById);
    for (const team of member && isFamily ? new Set(teams) : []) {
      const isOn = member?.roles.some(({ teamId, name }) => teamId === team && name !== 'Guardian');
      if (!member || isOn || !offered.has(team)) continue;
      putOn(world, member, team, player);
      bringGuardians(world, member, team);
    }
  }
}
