import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ClubService } from '@app/session/data/club.service';
import { ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { isLive } from '@common/members';
import type { Invoice } from '@common/wire/payments/invoices';
import { ClubProductsService } from '../../products/data/club-products.service';
import { teamsToJoin } from '../invoices.screens';
import { joinedTeamIds, teamChoiceRule } from './join-choice';
import { type MembershipOption, optionOfInvoiceLine } from './membership-options';
import { productOfInvoice } from './price-of-invoice';

/** Finds out which teams a buyer joins with a purchase, because the payment has to name them. */
@Service()
export class JoinedTeamsService {
  private readonly clubs = inject(ClubService);
  private readonly products = inject(ClubProductsService);
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);

  /**
   * Adds the teams to an invoice, and asks the buyer if there are several to choose from. Returns undefined if they
   * cancel.
   */
  async addJoinedTeams(invoice: Invoice): Promise<Invoice | undefined> {
    const [product] = invoice.invoiceProducts;
    const joinsTeams = !!product?.boughtContactLabelIds?.length;
    const hasTeams = !!invoice.userTeams?.length;
    if (!joinsTeams || hasTeams) return invoice;

    const products = (await this.products.getProducts(invoice.clubSeasonId)) || [];
    const displayOptions = productOfInvoice(invoice, products)?.displayOptions ?? undefined;
    const teams = await this.chooseTeams({ ...optionOfInvoiceLine(product), displayOptions });
    if (!teams) return undefined;
    if (!teams.length) return invoice;

    return { ...invoice, userTeams: [{ userAccountId: joiningMemberId(invoice), teams }] };
  }

  /**
   * Returns the ids of the teams that a buyer joins at this price. If there are several teams, the buyer chooses.
   * Returns undefined if they cancel.
   */
  async chooseTeams(option: MembershipOption): Promise<number[] | undefined> {
    const teamIds = option.boughtContactLabelIds;
    if (!teamIds.length) return [];

    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const existingTeams = labels.filter((label) => isLive(label) && teamIds.includes(label.contactLabelId));
    // The teams of an earlier season may no longer exist, but the invoice still has to be paid.
    if (!existingTeams.length) return teamIds.length > 1 ? [] : teamIds;
    if (existingTeams.length === 1)
      return joinedTeamIds(existingTeams, teamChoiceRule(option.displayOptions));

    const choice = await this.modals.open(teamsToJoin, {
      inModal: true,
      product: option,
      joinLabelOptions: existingTeams,
      currentClub: this.clubs.getCurrentClub(),
    });
    const selectedIds = choice?.selectedContactLabelIds ?? [];
    return selectedIds.length ? selectedIds : undefined;
  }
}

/** The member who joins the teams. It may be the payer's child. */
function joiningMemberId({ stripeInvoiceItems, userAccountId }: Invoice): number {
  const itemForMember = stripeInvoiceItems.find((item) => item.userAccountId > 0);
  return itemForMember?.userAccountId ?? userAccountId;
}
