import { inject, Service } from '@angular/core';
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
import type { Invoice } from '@common/wire/payments/invoices';
import type {
  ClubSeason,
  Concession,
  ConcessionType,
  Price,
  Product,
  ProductTypeRecord,
} from '@common/wire/payments/products';
import { ClubInvoicesService } from '../../invoices/data/club-invoices.service';
import { ClubProductsService } from './club-products.service';
import { isActiveConcession } from './concession-rows';
import { findConflictingPrice, hasNewPrice, mergeProduct } from './merged-product';
import { setupNewProduct } from './new-product';
import { isActiveProduct } from './offered-products';
import { PassService } from './pass.service';
import { ProductFormService } from './product-form.service';
import { sortPictures } from './product-picture';
import { ProductTeamsService } from './product-teams.service';
import { findMembersWhoOwe, findMembersWithOldPrice } from './unpaid-members';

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

/**
 * Whether the editor was opened with the id of an existing product. For a new product, it gets a type such as
 * "membership".
 */
export const isProductId = (idOrType: string): boolean => /^\d+$/.test(idOrType);

/** Loads, saves and deletes products for the two editors. */
@Service()
export class ProductEditingService {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly products = inject(ClubProductsService);
  private readonly forms = inject(ProductFormService);
  private readonly invoices = inject(ClubInvoicesService);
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
  async load(idOrType: string, fastMode = false): Promise<ProductSetup | false | undefined> {
    const isNew = !isProductId(idOrType);
    const [canEdit, currentSeason, seasons, productTypes, concessionTypes, allContactLabels, products] =
      await Promise.all([
        // Treasurers can add products, but only administrators can change them.
        this.rights.hasAnyRight(isNew ? 'canManagePayments' : 'canEditProducts'),
        this.products.getCurrentClubSeason(),
        isNew ? [] : this.products.getAllClubSeasons({ remembered: true }),
        this.products.getProductTypes(true),
        this.products.getStripeConcessions(),
        firstDefinedValue(this.labels.currentContactLabels),
        isNew ? [] : this.products.getStripeProduct([Number(idOrType)]),
      ]);
    if (!canEdit) {
      void this.toasts.presentToast('manageClub.editProduct.sorryNotAdminstrator');
      return false;
    }

    const isSeasonMissing = isNew && currentSeason === false;
    if (!productTypes || !seasons || !products || isSeasonMissing) {
      throw new Error('The product could not be loaded');
    }

    const stripeConcessions = (concessionTypes || []).filter(({ deleted = -1 }) => !(deleted > 0));
    const editorData = { productTypes, allContactLabels, stripeConcessions };
    if (isNew) {
      // Treasurers can't change the product later, so they get all fields at once.
      const hasFewFields = fastMode && this.rights.rights().canEditProducts;
      return { ...editorData, ...this.setUpNewProduct(currentSeason || undefined, hasFewFields) };
    }

    const [storedProduct] = products;
    if (!storedProduct) return undefined;

    return { ...editorData, ...setUpStoredProduct(storedProduct, seasons, productTypes) };
  }

  private setUpNewProduct(
    currentSeason: ClubSeason | undefined,
    fastMode: boolean,
  ): Pick<ProductSetup, 'product' | 'currentSeason'> {
    const clubSeasonId = currentSeason?.clubSeasonId || -1;
    const product = setupNewProduct(this.clubs.getCurrentClub(), clubSeasonId, fastMode);
    return currentSeason ? { product, currentSeason } : { product };
  }

  /**
   * Deletes a product after a confirmation. The question says how many events use the product, and how many members
   * still owe it. Returns false if the product wasn't deleted.
   */
  async delete(product: Product): Promise<boolean> {
    const { stripeProductId, title } = product;
    const [events, unpaidInvoices] = await this.loader.withLoader(() =>
      Promise.all([this.passes.getLinkedPassEvents(stripeProductId), this.getUnpaidInvoices(product)]),
    );
    const eventCount = events.filter((event) => isUpcoming(event) && !isCancelled(event)).length;
    const memberCount = findMembersWhoOwe(unpaidInvoices, product).size;
    const translate = (key: string, count = 0) =>
      this.language.text(`manageClub.editProduct.${key}`, { name: title, count });
    let question = translate('deleteProductConfirm');
    if (eventCount) {
      question += `\n\n${translate('deleteProductEvents', eventCount)}`;
    }
    if (memberCount) {
      question += `\n\n${translate('deleteProductOwed', memberCount)}`;
    }
    const isConfirmed = await this.alerts.confirm(translate('areYouSure'), question, 'Ok');
    if (!isConfirmed) return false;

    const isDeleted = await this.loader.withLoader(() =>
      this.products.markProductDeleted([stripeProductId], true),
    );
    if (isDeleted) {
      void this.toasts.presentToast(translate('productDeleted'));
    }
    return isDeleted;
  }

  /**
   * Saves a product, and deletes the concessions and pictures that were removed. Changes that another administrator has
   * made meanwhile are kept. Returns false if the product wasn't saved.
   */
  async save(edited: Product, stored: Product | undefined): Promise<Product | false> {
    const product = stored ? await this.mergeWithLatest(edited, stored) : edited;
    if (!product) return false;

    const concessions = product.concessionaryProducts.filter(isActiveConcession).map((concession) => ({
      ...concession,
      boughtContactLabelIds: this.getTeamsToJoin(concession, product, stored),
    }));
    const pictureIds = sortPictures(product.clubMedias).map(({ clubMediaId }) => clubMediaId);
    const answer = await this.products.saveProduct(product, concessions, pictureIds);
    if (!answer) return false;

    const areConcessionsDeleted = await this.deleteRemovedConcessions(stored, concessions);
    await this.deleteRemovedPictures(pictureIds);
    // If a concession couldn't be deleted, the user already sees an error.
    if (areConcessionsDeleted) {
      void this.toasts.presentToast('productEditor.saved');
    }
    if (stored && hasNewPrice(product, stored)) {
      void this.explainOldPrices(answer.stripeProduct);
    }
    return answer.stripeProduct;
  }

  /**
   * A new price doesn't change what members were already asked to pay. If some of them still owe the old price, this
   * tells the user how to change it.
   */
  private async explainOldPrices(product: Product): Promise<void> {
    const unpaidInvoices = await this.getUnpaidInvoices(product);
    const count = findMembersWithOldPrice(unpaidInvoices, product).size;
    if (count) {
      const header = this.language.text('productEditor.oldPrice.header', { count });
      await this.alerts.showMessage(header, 'productEditor.oldPrice.message');
    }
  }

  /** Loads the unpaid invoices for products of the same type. If this fails, it returns an empty list. */
  private async getUnpaidInvoices({ clubSeasonId, stripeProductTypeId }: Product): Promise<Invoice[]> {
    const filter = { clubSeasonId, stripeProductTypeIds: [stripeProductTypeId], onlyOpen: true };
    const invoices = await this.invoices.getInvoiceReport(filter);
    return invoices || [];
  }

  /**
   * Adds the changes that another administrator has made since the editor was opened. Returns false if the product can't
   * be saved, or if the user decides against it.
   */
  private async mergeWithLatest(edited: Product, stored: Product): Promise<Product | false> {
    const products = await this.products.getStripeProduct([stored.stripeProductId], { forceReload: true });
    if (!products) return false;

    const [latest] = products;
    if (!latest) {
      void this.toasts.presentToast('productEditor.notThere');
      return false;
    }

    const isAvailable = await this.restoreIfDeleted(stored, latest);
    if (!isAvailable) return false;

    const conflictingPrice = findConflictingPrice(edited, stored, latest);
    if (conflictingPrice && !(await this.confirmReplacingPrice(conflictingPrice, latest))) return false;

    return mergeProduct(edited, stored, latest);
  }

  /** Returns false if a concession couldn't be deleted. */
  private async deleteRemovedConcessions(
    stored: Product | undefined,
    savedConcessions: readonly Concession[],
  ): Promise<boolean> {
    const savedIds = new Set(savedConcessions.map(({ stripeProductId }) => stripeProductId));
    const storedConcessions = stored?.concessionaryProducts.filter(isActiveConcession) ?? [];
    const removedIds = storedConcessions
      .map(({ stripeProductId }) => stripeProductId)
      .filter((id) => !savedIds.has(id));
    return removedIds.length ? this.products.markProductDeleted(removedIds, true) : true;
  }

  private async deleteRemovedPictures(savedPictureIds: readonly number[]): Promise<void> {
    const removedIds = this.forms.deleteProductIds.value ?? [];
    const unusedIds = removedIds.filter((id) => !savedPictureIds.includes(id));
    if (unusedIds.length) {
      // A picture that can't be deleted does no harm.
      await this.clubMedia.rmClubMedias(unusedIds).catch(() => undefined);
    }
  }

  private confirmReplacingPrice({ cost }: Price, { currency }: Product): Promise<boolean> {
    const price = this.money.format(cost, currency);
    const text = this.language.text('productEditor.priceChanged', { price });
    return this.alerts.confirm(undefined, text, 'productEditor.replacePrice');
  }

  /**
   * If somebody has deleted the product since the editor was opened, the user can restore it. Returns false if the
   * product stays deleted.
   */
  private async restoreIfDeleted(stored: Product, latest: Product): Promise<boolean> {
    const wasDeletedMeanwhile = isActiveProduct(stored) && !isActiveProduct(latest);
    if (!wasDeletedMeanwhile) return true;

    const translate = (key: string) =>
      this.language.text(`productEditor.deletedMeanwhile.${key}`, { title: latest.title });
    const shouldRestore = await this.alerts.confirm(
      translate('header'),
      translate('message'),
      translate('yes'),
    );
    if (!shouldRestore) return false;

    return this.products.markProductDeleted([latest.stripeProductId], false);
  }

  /**
   * The teams that a buyer joins with this concession. Only a few clubs can choose other teams than for the product.
   */
  private getTeamsToJoin(concession: Concession, product: Product, stored: Product | undefined): number[] {
    const concessionTeams = concession.boughtContactLabelIds ?? [];
    const productTeams = product.boughtContactLabelIds ?? [];
    const hasOwnTeams =
      concessionTeams.length > 0 && concessionTeams.join() !== stored?.boughtContactLabelIds?.join();
    const canHaveOwnTeams = this.teams.isSpecial(this.clubs.getCurrentClub());
    return hasOwnTeams && canHaveOwnTeams ? concessionTeams : productTeams;
  }
}

function setUpStoredProduct(
  stored: Product,
  seasons: readonly ClubSeason[],
  productTypes: readonly ProductTypeRecord[],
): Pick<ProductSetup, 'product' | 'stored' | 'currentSeason'> {
  const productType = productTypes.find((type) => type.stripeProductTypeId === stored.stripeProductTypeId);
  const currentSeason = seasons.find((season) => season.clubSeasonId === stored.clubSeasonId);
  const product = { ...stored, productType };
  return currentSeason ? { product, stored, currentSeason } : { product, stored };
}
