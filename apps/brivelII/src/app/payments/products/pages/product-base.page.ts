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

/** Contains the product editor and the pages that it opens. It can be a page or a modal. */
@Component({
  selector: 'app-product-base',
  imports: [ionic],
  template: '<ion-nav class="productBase" [root]="rootPage" [rootParams]="rootParams()" />',
})
export class ProductBaseComponent extends FormScreen<Product> {
  /** The id of a product, or the type of a new one. */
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
    return this.forms.confirmDiscard();
  }

  /** Going back first closes the pages within the editor. */
  protected override async canLeave(): Promise<boolean> {
    const isPageOpenOnTop = await this.stack().canGoBack();
    if (!isPageOpenOnTop) return super.canLeave();

    const { openStep } = this.forms;
    if (openStep) {
      await openStep.back();
    } else {
      await this.stack().pop();
    }
    return false;
  }

  /**
   * The back button closes the pages of the editor one by one. If the user opens another part of the app, they are only
   * asked once about unsaved changes.
   */
  override canDeactivate(): Promise<boolean> {
    const isBackButton = this.router.currentNavigation()?.trigger === 'popstate';
    return isBackButton ? this.canLeave() : this.confirmDiscard();
  }
}
