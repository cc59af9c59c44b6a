/*
 * Edits the concessions of the product that is open in the editor and, for the type "fixed", the
 * name under which the product itself is offered. The rows component holds and checks the
 * concessions, while this page holds only the display name. On confirmation the rows are saved
 * first, then the name is written to `forms.fullProduct`, and then the page closes.
 */
import { Component, computed, input, signal, viewChild } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import type { ContactLabel } from '@common/wire/contacts';
import type { ConcessionType } from '@common/wire/payments/products';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { ConcessionRowsComponent } from '../components/concession-rows.component';
import { StepHeaderComponent } from '../components/step-header.component';
import { concessionTextPrefix } from '../data/concession-rows';
import { EditorStep } from './editor-step';

/** The page of the product editor for concessions, such as a lower price for students. */
@Component({
  selector: 'app-concessions',
  imports: [ionic, ConcessionRowsComponent, StepHeaderComponent, TranslatePipe],
  template: `
    <app-step-header [title]="textPrefix() + 'addConcessions'" (back)="back()" />
    <ion-content>
      @if (productType() === 'fixed') {
        <section class="card fields">
          <h2>{{ product?.title }}</h2>
          <p class="soft">{{ 'productEditor.productIsOption' | translate: { title: product?.title } }}</p>
          <ion-input
            labelPlacement="stacked"
            maxlength="80"
            [label]="'productEditor.displayName' | translate"
            [value]="displayName()"
            (ionInput)="displayName.set($event.detail.value ?? '')"
          />
        </section>
      }
      <app-concession-rows
        [allConcessions]="allConcessions()"
        [allContactLabels]="allContactLabels()"
        [currentClub]="currentClub()"
        [productType]="productType()"
        [selectedConcession]="selectedConcession()"
        (lastRemoved)="stack.pop()"
      />
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!concessionRows().isValid()" (click)="saveAllConcessions()">{{
          'productEditor.confirm' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styleUrl: './product-steps.css',
})
export class ConcessionsComponent extends EditorStep {
  readonly allConcessions = input.required<ConcessionType[]>();
  readonly allContactLabels = input.required<ContactLabel[]>();
  readonly currentClub = input.required<ClubRecord>();
  readonly productType = input.required<string>();
  /** If given, the page opens with a new concession of this name. */
  readonly selectedConcession = input<string>();

  /**
   * Read once, when the page is created. It is the state that `hasNewDisplayName` compares with,
   * so it doesn't follow later changes to the form.
   */
  protected readonly product = this.forms.fullProduct.value;
  /** The name, such as a size, under which members can choose the product itself among its options. */
  protected readonly displayName = signal(this.product?.displayName ?? '');
  protected readonly textPrefix = computed(() => concessionTextPrefix(this.productType()));
  protected readonly concessionRows = viewChild.required(ConcessionRowsComponent);

  protected async saveAllConcessions(): Promise<void> {
    // If the rows are not saved, the page stays open and the display name isn't written either, so
    // the user can correct the entries and confirm again.
    const areSaved = await this.concessionRows().saveAllConcessions();
    if (areSaved) {
      this.saveDisplayName();
      await this.stack.pop();
    }
  }

  private saveDisplayName(): void {
    // Takes the present product and not the one from the opening of the page. Spreading the older
    // object would undo what has been changed in the form since then, for example while the rows
    // were saved.
    const product = this.forms.fullProduct.value;
    if (product && this.hasNewDisplayName()) {
      this.forms.fullProduct.next({ ...product, displayName: this.displayName() });
    }
  }

  private hasNewDisplayName(): boolean {
    // A missing name equals an empty one, so a field that was never filled in is no change.
    // Clearing the name "M" is a change, and the empty text is then stored.
    return this.displayName() !== (this.product?.displayName ?? '');
  }

  protected hasChanges(): boolean {
    // The field for the display name is only shown for the type "fixed". For other types the
    // second part stays false and the rows alone decide.
    return this.concessionRows().hasChanges() || this.hasNewDisplayName();
  }
}
