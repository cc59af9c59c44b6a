import { Component, computed, inject, input, viewChild } from '@angular/core';
import { Router } from '@angular/router';
import { FormScreen } from '@app/shared/form-screen';
import { ionic } from '@app/shared/ionic';
import type { EventFixture } from '@common/wire/events';
import type { Product } from '@common/wire/payments/products';
import { IonNav } from '@ionic/angular/ion-nav';
import { ProductFormService } from '../data/product-form.service';
import type { ProductInput } from '../products.screens';
import { ManageProductPage } from './manage-product.page';

/** The editor of a product and the pages that it opens: a page of its own, or over others. */
@Component({
  selector: 'app-product-base',
  imports: [ionic],
  template: '<ion-nav class="productBase" [root]="rootPage" [rootParams]="rootParams()" />',
})
export class ProductBaseComponent extends FormScreen<Product> {
  /** The id of a product, or what kind of product to make. */
  readonly productInput = input<string | ProductInput>();
  readonly event = input<Partial<EventFixture>>();
  readonly fromFixture = input<boolean>();

  private readonly forms = inject(ProductFormService);
  private readonly router = inject(Router);
  private readonly stack = viewChild.required(IonNav);

  protected readonly rootPage = ManageProductPage;
  protected readonly rootParams = computed(() => ({
    productInput: this.productInput(),
    event: this.event(),
    fromFixture: !!this.fromFixture(),
  }));

  protected readonly hasChanges = () => this.forms.hasChanges();

  protected override confirmDiscard(): Promise<boolean> {
    return this.forms.mayDiscard();
  }

  /** A way back leads through the editor's own pages first. */
  protected override async canLeave(): Promise<boolean> {
    if (!(await this.stack().canGoBack())) return super.canLeave();
    await (this.forms.openStep?.back() ?? this.stack().pop());
    return false;
  }

  /** Who goes to another part of the app doesn't turn back: they are asked once. */
  override canDeactivate(): Promise<boolean> {
    const turnsBack = this.router.currentNavigation()?.trigger === 'popstate';
    return turnsBack ? this.canLeave() : this.confirmDiscard();
  }
}
