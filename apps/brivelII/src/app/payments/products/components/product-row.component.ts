/*
 * Shows one product as a list row with its picture or type icon, its name, its price and up to two
 * warning buttons. What the row displays is derived from the inputs through computed signals, so
 * it follows the parent's data without any copying. The row never changes the product itself: it
 * emits `open` and leaves the rest to the parent. The number of warning buttons decides whether
 * their container exists, and is also passed to the styles as `--tools`.
 */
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
import { isActiveConcession } from '../data/concession-rows';
import { iconByType, kindIcons } from '../data/product-kinds';
import { getProductPictureUrl } from '../data/product-picture';

/** A product in a treasurer's list. */
@Component({
  selector: 'app-product-row',
  imports: [ionic, MoneyPipe, TranslatePipe],
  template: `
    <ion-item lines="none" [button]="canOpen()" (click)="canOpen() && open.emit()">
      @if (pictureUrl(); as address) {
        <img slot="start" alt="" [src]="address" />
      } @else {
        <ion-icon
          slot="start"
          aria-hidden="true"
          [name]="iconByType[product().productType?.key ?? 'other']"
        />
      }
      <ion-label>
        <h3>{{ name() || product().title }}</h3>
        <p>
          {{
            isFineOrDonation() && !totalPrice()
              ? ('productCards.anyAmount' | translate)
              : (totalPrice() | money: product().currency : true)
          }}
          @if (!isFineOrDonation()) {
            · {{ 'clubProducts.options' | translate: { count: concessionCount() } }}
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
    @if (buttonCount()) {
      <div>
        @if (missingTeams().length) {
          <ion-button
            fill="clear"
            [attr.aria-label]="'clubProducts.otherSeason' | translate"
            (click)="showMissingTeams()"
          >
            <ion-icon slot="icon-only" name="alert-circle-outline" />
          </ion-button>
        }
        @if (showsMissingCode()) {
          <ion-button
            fill="clear"
            [attr.aria-label]="'clubProducts.noAccountCode' | translate"
            (click)="suggestAccountCode()"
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
  host: { class: 'row-and-button', '[style.--tools]': 'buttonCount()' },
})
export class ProductRowComponent {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);

  readonly product = input.required<Product>();
  /** Shown instead of the product's title. */
  readonly name = input<string>();
  readonly autoPayEnabled = input(false);
  /** The names of the product's teams that don't exist in this season any more. */
  readonly missingTeams = input<string[]>([]);
  /** Whether the product lacks the code that sorts its income in the club's accounting software. */
  readonly lacksAccountCode = input(false);
  /** False for people who can see the products but not edit them. */
  readonly canOpen = input(true);
  /**
   * Emitted from two places: a click on the row, and the dialog about the missing account code.
   * Both depend on `canOpen`, the second because its button is hidden without it.
   */
  readonly open = output();

  /**
   * The template can only read members of the class, so the imported table is repeated here.
   */
  protected readonly iconByType = iconByType;
  /**
   * A total of 0 is shown as "any amount" for a fine or donation, but as a normal price for other
   * products.
   */
  protected readonly totalPrice = computed(() => planTotal(this.product()));
  protected readonly concessionCount = computed(
    () => this.product().concessionaryProducts.filter(isActiveConcession).length,
  );
  /**
   * A product without a type gives '', which is not in the list, so it is shown like an ordinary
   * product with a price and a number of options.
   */
  protected readonly isFineOrDonation = computed(() =>
    ['fine', 'donation'].includes(this.product().productType?.key ?? ''),
  );
  /**
   * The dialog behind this button ends in opening the product, so people who can't open it don't
   * see the button. The warning about teams only informs, and is shown to them too.
   */
  protected readonly showsMissingCode = computed(() => this.lacksAccountCode() && this.canOpen());
  /** The number of warning buttons in the row. */
  protected readonly buttonCount = computed(
    () => Number(this.missingTeams().length > 0) + Number(this.showsMissingCode()),
  );
  /**
   * Without an address, the template falls back to the icon of the product's type.
   */
  protected readonly pictureUrl = computed(() => getProductPictureUrl(this.product().clubMedias));

  constructor() {
    // The template refers to icons by name only, so the icons of the product kinds have to be
    // registered with ionicons.
    addIcons({ ...kindIcons });
  }

  protected async showMissingTeams(): Promise<void> {
    const translate = (key: string) => this.language.text(`clubProducts.${key}`);
    // For example, the teams "U12" and "U14" become "U12, U14" between the two translated
    // sentences.
    const teamNames = this.missingTeams().join(', ');
    // The header is passed as a translation key, but the message is already translated, because it
    // contains the team names. Nothing waits for the alert.
    void this.alerts.showMessage(
      'clubProducts.otherSeason',
      markup`${translate('notInSeason')} <strong>${teamNames}</strong>. ${translate('mayTrouble')}`,
    );
  }

  protected async suggestAccountCode(): Promise<void> {
    const shouldChooseCode = await this.alerts.confirm(
      'clubProducts.noAccountCode',
      'clubProducts.noAccountCodeText',
      'clubProducts.chooseCode',
    );
    // Opens the product only after the user has agreed. Dismissing the question leaves everything
    // as it was.
    if (shouldChooseCode) {
      this.open.emit();
    }
  }
}
