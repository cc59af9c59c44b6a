import { Component, computed, inject, input, output } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { planTotal } from '@common/invoices';
import type { Product } from '@common/wire/payments/products';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { isAskedFor } from '../data/concession-rows';
import { iconOf, kindIcons } from '../data/product-kinds';
import { productPicture } from '../data/product-picture';

/** A product in a treasurer's list. */
@Component({
  selector: 'app-product-row',
  imports: [ionic, MoneyPipe, TranslatePipe],
  template: `
    <ion-item lines="none" [button]="canOpen()" (click)="canOpen() && open.emit()">
      @if (picture(); as address) {
        <img slot="start" alt="" [src]="address" />
      } @else {
        <ion-icon slot="start" aria-hidden="true" [name]="iconOf[product().productType?.key ?? 'other']" />
      }
      <ion-label>
        <h3>{{ name() || product().title }}</h3>
        <p>
          {{
            isPlain() && !total()
              ? ('productCards.anyAmount' | translate)
              : (total() | money: product().currency : true)
          }}
          @if (!isPlain()) {
            · {{ 'clubProducts.options' | translate: { count: options() } }}
          }
        </p>
      </ion-label>
      @if (autoPayEnabled() && product().autoPay) {
        <ion-icon
          slot="end"
          name="sync-circle-outline"
          [attr.aria-label]="'productEditor.autoPay' | translate"
        />
      }
    </ion-item>
    @if (tools()) {
      <div>
        @if (lost().length) {
          <ion-button
            fill="clear"
            [attr.aria-label]="'clubProducts.otherSeason' | translate"
            (click)="showError()"
          >
            <ion-icon slot="icon-only" name="alert-circle-outline" />
          </ion-button>
        }
        @if (lacksCode()) {
          <ion-button
            fill="clear"
            [attr.aria-label]="'clubProducts.noAccountCode' | translate"
            (click)="askForCode()"
          >
            <ion-icon slot="icon-only" name="calculator-outline" />
          </ion-button>
        }
      </div>
    }
  `,
  styles: `
    img {
      inline-size: 48px;
      block-size: 48px;
      border-radius: var(--radius-control);
      object-fit: cover;
    }
    h3 {
      font: var(--text-name);
      white-space: normal;
    }
    ion-button {
      color: var(--maybe);
    }
  `,
  host: { class: 'row-and-button', '[style.--tools]': 'tools()' },
})
export class ProductRowComponent {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);

  readonly product = input.required<Product>();
  /** Shown instead of the product's title. */
  readonly name = input<string>();
  readonly autoPayEnabled = input(false);
  /** The names of the product's teams that don't exist in this season any more. */
  readonly lost = input<string[]>([]);
  /** Whether the product lacks the code that sorts its income in the club's accounting software. */
  readonly lacksAccountCode = input(false);
  /** False for people who can see the products but not edit them. */
  readonly canOpen = input(true);
  readonly open = output();

  protected readonly iconOf = iconOf;
  protected readonly total = computed(() => planTotal(this.product()));
  protected readonly options = computed(() => this.product().concessionaryProducts.filter(isAskedFor).length);
  protected readonly isPlain = computed(() =>
    ['fine', 'donation'].includes(this.product().productType?.key ?? ''),
  );
  protected readonly lacksCode = computed(() => this.lacksAccountCode() && this.canOpen());
  /** How many buttons are placed over the row. */
  protected readonly tools = computed(() => Number(this.lost().length > 0) + Number(this.lacksCode()));
  protected readonly picture = computed(() => productPicture(this.product().clubMedias));

  constructor() {
    addIcons({ ...kindIcons });
  }

  protected async showError(): Promise<void> {
    const text = (key: string) => this.language.text(`clubProducts.${key}`);
    void this.alerts.showMessage(
      'clubProducts.otherSeason',
      markup`${text('notInSeason')} <strong>${this.lost().join(', ')}</strong>. ${text('mayTrouble')}`,
    );
  }

  protected async askForCode(): Promise<void> {
    const text = 'clubProducts.noAccountCode';
    if (await this.alerts.confirm(text, `${text}Text`, 'clubProducts.chooseCode')) {
      this.open.emit();
    }
  }
}
