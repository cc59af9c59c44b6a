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

/** A product, and the data that its editor needs. */
export interface ProductSetup {
  product: Product;
  /** The product as the server has it. New products have none. */
  stored?: Product;
  /** The product's season. A new product belongs to the current one. */
  currentSeason?: ClubSeason;
  productTypes: ProductTypeRecord[];
  allContactLabels: ContactLabel[];
  stripeConcessions: ConcessionType[];
}

/** Whether the editor was opened for an existing product, by its id. For a new one, it gets the type instead. */
export const isStored = (asked: string): boolean => /^\d+$/.test(asked);

/** Loads, saves and deletes products for the two editors. */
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
   * Loads the product with this id. Any other text stands for a new product. Returns false if the user has no right to
   * edit it, which shows a message, and undefined if it doesn't exist. Throws an error if the data can't be loaded.
   */
  async load(asked: string, fastMode = false): Promise<ProductSetup | false | undefined> {
    const isNew = !isStored(asked);
    const [mayEdit, running, seasons, productTypes, stripeConcessions, allContactLabels, found] =
      await Promise.all([
        // Treasurers can add products, but only administrators can change them.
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

  /**
   * Deletes a product after a confirmation, which also names the number of events that use it. Returns false if it
   * wasn't deleted.
   */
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
   * Saves a product, and deletes the concessions and pictures that were removed. Changes that another administrator has
   * made meanwhile are kept. Returns false if it wasn't saved.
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
    // A picture that can't be deleted does no harm.
    if (gone.length) {
      await this.clubMedia.rmClubMedias(gone).catch(() => undefined);
    }
    // If a concession couldn't be deleted, the user already sees an error.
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

  /** Checks whether somebody has deleted the product meanwhile. If so, the user can restore it. */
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

  /**
   * The teams that a buyer joins with this concession. Only a few clubs can choose other teams than for the product.
   */
  private joinedTeams(row: Concession, product: Product, stored: Product | undefined): number[] {
    const own = row.boughtContactLabelIds ?? [];
    const isOwn = own.length > 0 && own.join() !== stored?.boughtContactLabelIds?.join();
    const keeps = isOwn && this.teams.isSpecial(this.clubs.getCurrentClub());
    return keeps ? own : (product.boughtContactLabelIds ?? []);
  }
}
