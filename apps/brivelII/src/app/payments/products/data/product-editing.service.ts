import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { MoneyService } from '@app/platform/data/money.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { isCancelled, isUpcoming } from '@common/events';
import { firstDefinedValue } from '@common/loadable';
import type { ContactLabel } from '@common/wire/contacts';
import type {
  ClubSeason,
  Concession,
  ConcessionType,
  Price,
  Product,
  ProductTypeRecord,
} from '@common/wire/payments/products';
import { ClubProductsService } from './club-products.service';
import { isAskedFor } from './concession-rows';
import { mergedProduct, overruledPrice } from './merged-product';
import { setupNewProduct } from './new-product';
import { isForSale } from './offered-products';
import { PassService } from './pass.service';
import { ProductFormService } from './product-form.service';
import { inOrder } from './product-picture';
import { ProductTeamsService } from './product-teams.service';

/** A product, and what its editors offer for it. */
export interface ProductSetup {
  product: Product;
  /** As the server has it; nothing for a new one. */
  stored?: Product;
  /** The one that it is of; for a new one, the one that runs. */
  currentSeason?: ClubSeason;
  productTypes: ProductTypeRecord[];
  allContactLabels: ContactLabel[];
  stripeConcessions: ConcessionType[];
}

/** Editors are asked for a product by its id, and for a new one by a word. */
export const isStored = (asked: string): boolean => /^\d+$/.test(asked);

/** What the editors of products share: how one is loaded, and how it is saved. */
@Injectable({ providedIn: 'root' })
export class ProductEditingService {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly cps = inject(ClubProductsService);
  private readonly forms = inject(ProductFormService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly money = inject(MoneyService);
  private readonly passes = inject(PassService);
  private readonly rights = inject(RightsService);
  private readonly teams = inject(ProductTeamsService);
  private readonly toasts = inject(ToastService);

  /**
   * By its id; any other word stands for a new one. False for who may not, which they are told, and undefined when there
   * is no such product. Fails when that couldn't be found out.
   */
  async load(asked: string, fastMode = false): Promise<ProductSetup | false | undefined> {
    const isNew = !isStored(asked);
    const [mayEdit, running, seasons, productTypes, stripeConcessions, allContactLabels, found] =
      await Promise.all([
        // Treasurers add products, and administrators change them.
        this.rights.hasAnyRight(isNew ? 'canManagePayments' : 'canEditProducts'),
        this.cps.getCurrentClubSeason(),
        isNew ? [] : this.cps.getAllClubSeasons({ remembered: true }),
        this.cps.getProductTypes(true),
        this.cps.getStripeConcessions(),
        firstDefinedValue(this.labels.currentContactLabels),
        isNew ? [] : this.cps.getStripeProduct([Number(asked)]),
      ]);
    if (!mayEdit) {
      void this.toasts.presentToast('manageClub.editProduct.sorryNotAdminstrator');
      return false;
    }

    const isKnown = !isNew || running !== false;
    if (!productTypes || !seasons || !found || !isKnown) throw new Error('The product could not be loaded');

    const [stored] = found;
    if (!isNew && !stored) return undefined;

    const currentSeason = stored
      ? seasons.find(({ clubSeasonId }) => clubSeasonId === stored.clubSeasonId)
      : running;
    const seasonId = (running && running.clubSeasonId) || -1;
    const productType = productTypes.find((type) => type.stripeProductTypeId === stored?.stripeProductTypeId);
    return {
      product: stored
        ? { ...stored, productType }
        : setupNewProduct(this.clubs.getCurrentClub(), seasonId, fastMode),
      ...(stored && { stored }),
      ...(currentSeason && { currentSeason }),
      productTypes,
      allContactLabels,
      stripeConcessions: (stripeConcessions || []).filter(({ deleted = -1 }) => !(deleted > 0)),
    };
  }

  /** Asks first, and says which events lose their price. False when it is still there. */
  async delete({ stripeProductId, title }: Pick<Product, 'stripeProductId' | 'title'>): Promise<boolean> {
    const events = await this.loader.withLoader(() => this.passes.getLinkedPassEvents(stripeProductId));
    const count = events.filter((event) => isUpcoming(event) && !isCancelled(event)).length;
    const text = (key: string) => this.language.text(`manageClub.editProduct.${key}`, { name: title, count });
    const lines = [text('deleteProductConfirm'), ...(count ? [text('deleteProductEvents')] : [])];
    const isSure = await this.alerts.confirm(text('areYouSure'), lines.join('\n\n'), 'Ok');
    if (!isSure) return false;

    const isGone = await this.loader.withLoader(() => this.cps.markProductDeleted([stripeProductId], true));
    if (isGone) {
      void this.toasts.presentToast(text('productDeleted'));
    }
    return isGone;
  }

  /**
   * Also takes back the concessions and pictures that it had before, and leaves what another administrator has changed
   * meanwhile. False when it wasn't saved.
   */
  async save(edited: Product, stored: Product | undefined): Promise<Product | false> {
    const found = stored ? await this.cps.getStripeProduct([stored.stripeProductId], true) : [];
    if (!found) return false;

    const [latest] = found;
    if (stored && !(await this.isStillThere(stored, latest))) return false;

    const other = stored && latest && overruledPrice(edited, stored, latest);
    if (other && !(await this.askToReplace(other, latest))) return false;

    const product = stored && latest ? mergedProduct(edited, stored, latest) : edited;
    const concessions = product.concessionaryProducts
      .filter(isAskedFor)
      .map((row) => ({ ...row, boughtContactLabelIds: this.joinedTeams(row, product, stored) }));
    const medias = inOrder(product.clubMedias).map(({ clubMediaId }) => clubMediaId);
    const answer = await this.cps.saveProduct(product, concessions, medias);
    if (!answer) return false;

    const kept = new Set(concessions.map(({ stripeProductId }) => stripeProductId));
    const dropped = (stored?.concessionaryProducts ?? [])
      .filter((row) => isAskedFor(row) && !kept.has(row.stripeProductId))
      .map(({ stripeProductId }) => stripeProductId);
    const isWhole = !dropped.length || (await this.cps.markProductDeleted(dropped, true));
    const gone = (this.forms.deleteProductIds.value ?? []).filter((id) => !medias.includes(id));
    // A picture that stays in the storage does no harm.
    if (gone.length) {
      await this.clubMedia.rmClubMedias(gone).catch(() => undefined);
    }
    // Else the person reads why a concession is still there.
    if (isWhole) {
      void this.toasts.presentToast('productEditor.saved');
    }
    return answer.stripeProduct;
  }

  private askToReplace({ cost }: Price, { currency }: Product): Promise<boolean> {
    const price = this.money.format(cost, currency);
    const text = this.language.text('productEditor.priceChanged', { price });
    return this.alerts.confirm(undefined, text, 'productEditor.replacePrice');
  }

  /** What a colleague has deleted meanwhile is only changed once it is back. */
  private async isStillThere(stored: Product, latest: Product | undefined): Promise<boolean> {
    if (!latest) {
      void this.toasts.presentToast('productEditor.notThere');
      return false;
    }
    if (!isForSale(stored) || isForSale(latest)) return true;
    const text = (key: string) =>
      this.language.text(`productEditor.deletedMeanwhile.${key}`, { title: latest.title });
    const isWanted = await this.alerts.confirm(text('header'), text('message'), text('yes'));
    return isWanted && this.cps.markProductDeleted([latest.stripeProductId], false);
  }

  /** Who pays less joins the same teams. Only in some clubs a concession can lead to others. */
  private joinedTeams(row: Concession, product: Product, stored: Product | undefined): number[] {
    const own = row.boughtContactLabelIds ?? [];
    const isOwn = own.length > 0 && own.join() !== stored?.boughtContactLabelIds?.join();
    const keeps = isOwn && this.teams.isSpecial(this.clubs.getCurrentClub());
    return keeps ? own : (product.boughtContactLabelIds ?? []);
  }
}
