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
import { isAskedFor } from '../data/concession-rows';
import { iconOf, kindIcons } from '../data/product-kinds';
import { productPicture } from '../data/product-picture';

const SHORTEST = 3;

/** Edits a group of products, which members see as one. */
@Component({
  selector: 'app-product-group-edit',
  imports: [ionic, ModalHeadComponent, NgTemplateOutlet, ProductImagesComponent, TranslatePipe],
  templateUrl: './product-group-edit.page.html',
  styleUrl: './product-steps.css',
})
export class ProductGroupEditModalComponent extends FormScreen<ProductGroup> {
  private readonly cps = inject(ClubProductsService);
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);

  readonly products = input.required<Product[]>();
  readonly currentSeasonId = input.required<number>();
  readonly productGroup = input<ProductGroup>();

  protected readonly heading = linkedSignal(() => this.productGroup()?.heading ?? '');
  protected readonly description = linkedSignal(() => this.productGroup()?.description ?? '');
  protected readonly media = linkedSignal<ClubMedia[]>(() => {
    const { clubMedia } = this.productGroup() ?? {};
    return clubMedia ? [clubMedia] : [];
  });
  protected readonly selectedProducts = linkedSignal<LinkedProduct[]>(
    () => this.productGroup()?.linkedProducts ?? [],
  );
  protected readonly isSelectingProducts = signal(false);
  protected readonly uploading = signal(false);
  protected readonly linked = computed(() =>
    this.selectedProducts().flatMap((link) => {
      const product = this.products().find(({ stripeProductId }) => stripeProductId === link.stripeProductId);
      return product ? [{ link, product }] : [];
    }),
  );
  protected readonly isShort = computed(() => {
    const { length } = this.heading().trim();
    return length > 0 && length < SHORTEST;
  });
  protected readonly isValid = computed(() => this.heading().trim().length >= SHORTEST && !this.uploading());

  protected readonly hasChanges = () => {
    const { heading, description, clubMedia, linkedProducts = [] } = this.productGroup() ?? {};
    return (
      this.heading() !== (heading ?? '') ||
      this.description() !== (description ?? '') ||
      this.media()[0]?.clubMediaId !== clubMedia?.clubMediaId ||
      JSON.stringify(this.selectedProducts()) !== JSON.stringify(linkedProducts)
    );
  };

  protected readonly save = new Task(async () => {
    const [clubMedia = null] = this.media();
    const opened = this.productGroup();
    const edited: ProductGroup = {
      productGroupId: opened?.productGroupId ?? -1,
      clubSeasonId: opened?.clubSeasonId ?? this.currentSeasonId(),
      heading: this.heading().trim(),
      description: this.description().trim(),
      clubMedia,
      linkedProducts: this.linked().map(({ link }) => link),
    };
    const saved = await this.cps.saveProductGroup(edited, opened);
    if (saved) {
      await this.close(saved.productGroup);
    }
  });

  protected readonly picture = productPicture;

  constructor() {
    super();
    addIcons({ ...kindIcons });
  }

  protected iconFor({ productType }: Product): string {
    return iconOf[productType?.key ?? 'other'];
  }

  /** The price of a product and the number of its concessions. */
  protected optionsOf(product: Product): string {
    const count = product.concessionaryProducts.filter(isAskedFor).length;
    const price = this.money.format(planTotal(product), product.currency, true);
    return `${price} · ${this.language.text('clubProducts.options', { count })}`;
  }

  protected isLinked({ stripeProductId }: Product): boolean {
    return this.selectedProducts().some((link) => link.stripeProductId === stripeProductId);
  }

  protected link({ stripeProductId }: Product, isLinked: boolean): void {
    const others = this.selectedProducts().filter((link) => link.stripeProductId !== stripeProductId);
    this.selectedProducts.set(isLinked ? [...others, { stripeProductId, groupDisplayName: '' }] : others);
  }

  protected async editDisplayName(link: LinkedProduct, title: string): Promise<void> {
    const groupDisplayName = await this.alerts.prompt(
      'productGroup.nameInGroup',
      undefined,
      { value: link.groupDisplayName, placeholder: title },
      'productEditor.save',
    );
    if (groupDisplayName === undefined) return;
    this.selectedProducts.update((links) =>
      links.map((one) => (one.stripeProductId === link.stripeProductId ? { ...one, groupDisplayName } : one)),
    );
  }
}
