/*
 * Keeps an editable copy of a product group in signals and sends it to the service as one object
 * on save. Selecting products and renaming them changes only `selectedProducts`, from which the
 * list for display and saving is derived. Without a `productGroup` input, the same form creates a
 * new group in the current season. The modal closes with the saved group once the service has
 * answered.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { planTotal } from '@common/invoices';
import type { ClubMedia } from '@common/wire/media';
import type { LinkedProduct, Product, ProductGroup } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { ProductImagesComponent } from '../components/product-images.component';
import { ClubProductsService } from '../data/club-products.service';
import { isActiveConcession } from '../data/concession-rows';
import { iconByType, kindIcons } from '../data/product-kinds';
import { getProductPictureUrl } from '../data/product-picture';

/**
 * Counted after trimming, so spaces don't help to reach it.
 */
const MIN_HEADING_LENGTH = 3;

/** Edits a group of products, which members see as one. */
@Component({
  selector: 'app-product-group-edit',
  imports: [ionic, ModalHeadComponent, NgTemplateOutlet, ProductImagesComponent, TranslatePipe],
  templateUrl: './product-group-edit.page.html',
  styleUrl: './product-steps.css',
})
export class ProductGroupEditModalComponent extends FormScreen<ProductGroup> {
  private readonly clubProducts = inject(ClubProductsService);
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);

  readonly products = input.required<Product[]>();
  readonly currentSeasonId = input.required<number>();
  readonly productGroup = input<ProductGroup>();

  /**
   * A linked signal can be edited like any other, but starts over from the group if that input
   * changes. The same holds for the three below.
   */
  protected readonly heading = linkedSignal(() => this.productGroup()?.heading ?? '');
  protected readonly description = linkedSignal(() => this.productGroup()?.description ?? '');
  /**
   * A list of no or one picture; `hasChanges` and `save` read just the first entry.
   */
  protected readonly media = linkedSignal<ClubMedia[]>(() => {
    const { clubMedia } = this.productGroup() ?? {};
    return clubMedia ? [clubMedia] : [];
  });
  protected readonly selectedProducts = linkedSignal<LinkedProduct[]>(
    () => this.productGroup()?.linkedProducts ?? [],
  );
  protected readonly isSelectingProducts = signal(false);
  protected readonly uploading = signal(false);
  /**
   * Pairs each link with its product and drops links whose product isn't in `products`. With links
   * to 4 and 9 but only products 4 and 7, one pair remains. As `save` uses this list, the dropped
   * links aren't saved either.
   */
  protected readonly linkedProducts = computed(() =>
    this.selectedProducts().flatMap((link) => {
      const product = this.products().find(({ stripeProductId }) => stripeProductId === link.stripeProductId);
      return product ? [{ link, product }] : [];
    }),
  );
  /**
   * An empty heading isn't reported as too short, although it can't be saved: "ab" gives true
   * here, "" gives false.
   */
  protected readonly isHeadingTooShort = computed(() => {
    const { length } = this.heading().trim();
    return length > 0 && length < MIN_HEADING_LENGTH;
  });
  /**
   * Waiting for uploads keeps a group from being saved without the picture that is on its way.
   */
  protected readonly isValid = computed(
    () => this.heading().trim().length >= MIN_HEADING_LENGTH && !this.uploading(),
  );

  /**
   * Compares with the same defaults that the signals start from, so an untouched new group has no
   * changes.
   */
  protected readonly hasChanges = () => {
    const { heading, description, clubMedia, linkedProducts = [] } = this.productGroup() ?? {};
    const [picture] = this.media();
    const hasHeadingChanged = this.heading() !== (heading ?? '');
    const hasDescriptionChanged = this.description() !== (description ?? '');
    const hasPictureChanged = picture?.clubMediaId !== clubMedia?.clubMediaId;
    // Compares text, so the order counts: unlinking the first of two products and linking it again
    // is a change.
    const haveProductsChanged = JSON.stringify(this.selectedProducts()) !== JSON.stringify(linkedProducts);
    return hasHeadingChanged || hasDescriptionChanged || hasPictureChanged || haveProductsChanged;
  };

  protected readonly save = new Task(async () => {
    // An empty list gives null, so a removed picture is sent explicitly as none.
    const [clubMedia = null] = this.media();
    const openedGroup = this.productGroup();
    // An id of -1 marks a group that doesn't exist yet. An existing group keeps its own season,
    // even if that isn't the current one.
    const editedGroup: ProductGroup = {
      productGroupId: openedGroup?.productGroupId ?? -1,
      clubSeasonId: openedGroup?.clubSeasonId ?? this.currentSeasonId(),
      heading: this.heading().trim(),
      description: this.description().trim(),
      clubMedia,
      linkedProducts: this.linkedProducts().map(({ link }) => link),
    };
    const answer = await this.clubProducts.saveProductGroup(editedGroup, openedGroup);
    // Without an answer the modal stays open and keeps the edits, so the user can try again.
    if (answer) {
      await this.close(answer.productGroup);
    }
  });

  /**
   * A template can reach only members of its class, hence this field for an imported function.
   */
  protected readonly getPictureUrl = getProductPictureUrl;

  constructor() {
    super();
    // Ionicons finds icons by name only after they are registered, so this happens before the
    // template renders.
    addIcons({ ...kindIcons });
  }

  protected getIconName({ productType }: Product): string {
    // Products without a type share the icon of `other`.
    return iconByType[productType?.key ?? 'other'];
  }

  /** The price of a product and the number of its concessions. */
  protected describePrices(product: Product): string {
    // Counts only active concessions, while the price shown is the total over the product's
    // payment plan.
    const count = product.concessionaryProducts.filter(isActiveConcession).length;
    const price = this.money.format(planTotal(product), product.currency, true);
    return `${price} · ${this.language.text('clubProducts.options', { count })}`;
  }

  protected isLinked({ stripeProductId }: Product): boolean {
    return this.selectedProducts().some((link) => link.stripeProductId === stripeProductId);
  }

  protected setLinked({ stripeProductId }: Product, isLinked: boolean): void {
    // Removing the link first prevents duplicates if the product is already linked. With links 4
    // and 9, linking 4 again gives 9 and 4, and the display name of 4 is emptied.
    const otherLinks = this.selectedProducts().filter((link) => link.stripeProductId !== stripeProductId);
    const newLink = { stripeProductId, groupDisplayName: '' };
    this.selectedProducts.set(isLinked ? [...otherLinks, newLink] : otherLinks);
  }

  protected async editDisplayName(editedLink: LinkedProduct, title: string): Promise<void> {
    const groupDisplayName = await this.alerts.prompt(
      'productGroup.nameInGroup',
      undefined,
      { value: editedLink.groupDisplayName, placeholder: title },
      'productEditor.save',
    );
    // Only undefined means cancelled. An empty text is a valid answer that clears the display
    // name.
    const isCancelled = groupDisplayName === undefined;
    if (isCancelled) return;

    // Finds the link by its id in the selection as it is after the prompt, and replaces it with a
    // copy, so that the signal sees a new array.
    this.selectedProducts.update((links) =>
      links.map((link) =>
        link.stripeProductId === editedLink.stripeProductId ? { ...link, groupDisplayName } : link,
      ),
    );
  }
}
