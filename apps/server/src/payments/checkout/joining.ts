import type { UserTeams } from '@common/wire/payments/checkout';
import type { InvoiceProduct } from '@common/wire/payments/invoices';
import { member as memberDoor, team } from '../../contacts/doors';
import { bringGuardians, putOn } from '../../contacts/roles';
import type { Named, Session } from '../../handlers';
import type { World } from '../../world';
import { ledgerOf, type KeptInvoice } from '../invoices/ledger';
import { shopOf } from '../products/shop';

/** The teams that somebody has chosen, as a request names them. */
export type WishedTeams = readonly { userAccountId: Named; teams: readonly (Named | number)[] }[];

/** Nothing where no team was chosen. */
export function teamsIn(wishes: WishedTeams | undefined, session: Session): { userTeams?: UserTeams } {
  if (!wishes?.length) return {};
  const userTeams = wishes.map((one) => ({
    userAccountId: memberDoor(session, one.userAccountId, 'see').userAccountId,
    teams: one.teams.map((id) => team(session, id, 'see').teamId),
  }));
  return { userTeams };
}

const player = { clubRoleId: 0, name: 'Player', isManager: false, isPlayer: true };

/**
 * Who has paid for a place on a team gets it, and a place that is there stays as it is. They join only teams to which what
 * they bought leads, and bring only their family.
 */
export function joinTeams(world: World, club: string, invoice: KeptInvoice): void {
  const { userTeams, invoiceProducts, userAccountId: debtor, paidById } = invoice;
  const payer = paidById || debtor;
  const offered = new Set(invoiceProducts.flatMap((line) => teamsOf(world, club, line)));
  for (const { userAccountId, teams } of userTeams?.length
    ? userTeams
    : withoutChoice(world, club, invoice)) {
    const member = world.membership(club, userAccountId);
    const isFamily = userAccountId === payer || member?.guardianIds.includes(payer);
    for (const joined of member && isFamily ? new Set(teams) : []) {
      const isOn = member?.roles.some(({ teamId, name }) => teamId === joined && name !== 'Guardian');
      if (!member || isOn || !offered.has(joined)) continue;
      putOn(world, member, joined, player);
      bringGuardians(world, member, joined);
    }
  }
}

/** Where something leads to one team only, nobody had to choose it. */
function withoutChoice(world: World, club: string, invoice: KeptInvoice): UserTeams {
  const { stripeInvoiceItems, userAccountId: payer, stripeInvoiceId } = invoice;
  // Who has left the team since the first instalment isn't put on it again by the next one.
  const [first = invoice] = ledgerOf(world)(club).planOf(invoice);
  if (first.stripeInvoiceId !== stripeInvoiceId) return [];
  return stripeInvoiceItems.flatMap(({ userAccountId: id, stripeInvoiceProduct: line }) => {
    if (line.boughtContactLabelIds?.length !== 1) return [];
    const teams = teamsOf(world, club, line).filter((teamId) => teamId > 0);
    return { userAccountId: id > 0 ? id : payer, teams };
  });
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
