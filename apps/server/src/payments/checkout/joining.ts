import type { InvoiceProduct } from '@common/wire/payments/invoices';
import { bringGuardians, putOn } from '../../contacts/roles';
import type { World } from '../../world';
import type { KeptInvoice } from '../invoices/ledger';
import { shopOf } from '../products/shop';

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
  const offered = new Set(invoiceProducts.flatMap((line) => teamsOf(world, club, line)));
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

/** What is above a team is joined with it where the club says so. */
function teamsOf(
  world: World,
  club: string,
  { stripeProductId, boughtContactLabelIds = [] }: InvoiceProduct,
): number[] {
  const shop = shopOf(world)(club);
  const product = shop.of(-1).find((one) => shop.withConcessions([one.stripeProductId]).has(stripeProductId));
  if (!product?.displayOptions?.joinOnPurchase?.joinParentGroup) return boughtContactLabelIds;
  return boughtContactLabelIds.flatMap((id) => [id, world.teams.get(id)?.parentId ?? 0]);
}
