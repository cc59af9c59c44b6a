import { inject, Injectable } from '@angular/core';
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
import { productOfInvoice } from './rates';

/** Finds out which teams a buyer joins with a purchase, because the payment has to name them. */
@Injectable({ providedIn: 'root' })
export class JoinedTeamsService {
  private readonly clubs = inject(ClubService);
  private readonly cps = inject(ClubProductsService);
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);

  /**
   * Adds the teams to an invoice, and asks the buyer if there are several to choose from. Returns undefined if they
   * cancel.
   */
  async addJoinedTeams(invoice: Invoice): Promise<Invoice | undefined> {
    const [line] = invoice.invoiceProducts;
    if (!line?.boughtContactLabelIds?.length || invoice.userTeams?.length) return invoice;

    const products = (await this.cps.getProducts(invoice.clubSeasonId)) || [];
    const displayOptions = productOfInvoice(invoice, products)?.displayOptions ?? undefined;
    const teams = await this.chooseTeams({ ...optionOfInvoiceLine(line), displayOptions });
    if (!teams) return undefined;
    return teams.length
      ? { ...invoice, userTeams: [{ userAccountId: joiningMemberId(invoice), teams }] }
      : invoice;
  }

  /** The teams that a buyer joins at this price. If there are several, they choose. Undefined if they cancel. */
  async chooseTeams(option: MembershipOption): Promise<number[] | undefined> {
    const bought = option.boughtContactLabelIds;
    if (!bought.length) return [];

    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const offered = labels.filter((label) => isLive(label) && bought.includes(label.contactLabelId));
    // The teams of an earlier season may no longer exist, but the invoice still has to be paid.
    if (!offered.length) return bought.length > 1 ? [] : bought;
    if (offered.length === 1) return joinedTeamIds(offered, teamChoiceRule(option.displayOptions));

    const chosen = await this.modals.open(teamsToJoin, {
      inModal: true,
      product: option,
      joinLabelOptions: offered,
      currentClub: this.clubs.getCurrentClub(),
    });
    return chosen?.selectedContactLabelIds?.length ? chosen.selectedContactLabelIds : undefined;
  }
}

/** The member who joins the teams. It may be the payer's child. */
function joiningMemberId({ stripeInvoiceItems, userAccountId }: Invoice): number {
  return stripeInvoiceItems.find((item) => item.userAccountId > 0)?.userAccountId ?? userAccountId;
}
