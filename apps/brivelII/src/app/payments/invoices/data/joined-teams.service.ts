import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ClubService } from '@app/session/data/club.service';
import { ModalService } from '@app/shared/modal.service';
import { firstKnown } from '@common/first-known';
import { isLive } from '@common/members';
import type { Invoice } from '@common/wire/payments/invoices';
import { ClubProductsService } from '../../products/data/club-products.service';
import { teamsToJoin } from '../invoices.screens';
import { joinedIds, joinRule } from './join-choice';
import { optionOfInvoice } from './membership-options';
import { baseProductOf } from './rates';

/** What somebody buys may put them on a team, which the payment has to name. */
@Injectable({ providedIn: 'root' })
export class JoinedTeamsService {
  private readonly clubs = inject(ClubService);
  private readonly cps = inject(ClubProductsService);
  private readonly labels = inject(ContactLabelService);
  private readonly modals = inject(ModalService);

  /** The invoice with the teams that are joined by paying it. Nothing when the person chose none of several. */
  async withTeams(invoice: Invoice): Promise<Invoice | undefined> {
    const [line] = invoice.invoiceProducts;
    const bought = line?.boughtContactLabelIds ?? [];
    if (!line || invoice.userTeams?.length || !bought.length) return invoice;
    const [labels, products] = await Promise.all([
      firstKnown(this.labels.currentContactLabels),
      this.cps.getProducts(invoice.clubSeasonId),
    ]);
    const displayOptions = baseProductOf(invoice, products || [])?.displayOptions ?? undefined;
    const offered = labels.filter((label) => isLive(label) && bought.includes(label.contactLabelId));
    // An earlier season's teams are gone, and it is owed all the same.
    if (!offered.length && bought.length > 1) return invoice;
    let teams = offered.length ? joinedIds(offered, joinRule(displayOptions)) : bought;
    if (offered.length > 1) {
      const chosen = await this.modals.open(teamsToJoin, {
        inModal: true,
        product: { ...optionOfInvoice(line), displayOptions },
        joinLabelOptions: offered,
        currentClub: this.clubs.getCurrentClub(),
      });
      if (!chosen?.selectedContactLabelIds?.length) return undefined;
      teams = chosen.selectedContactLabelIds;
    }
    return { ...invoice, userTeams: [{ userAccountId: joinerOf(invoice), teams }] };
  }
}

/** A parent pays for what is a child's. */
function joinerOf({ stripeInvoiceItems, userAccountId }: Invoice): number {
  return stripeInvoiceItems.find((item) => item.userAccountId > 0)?.userAccountId ?? userAccountId;
}
