import type { Product, ProductTypeRecord } from '@common/wire/payments/products';
import {
  albumsOutline,
  footballOutline,
  giftOutline,
  heartOutline,
  idCardOutline,
  shirtOutline,
  ticketOutline,
  warningOutline,
} from 'ionicons/icons';
import type { ProductInput } from '../products.screens';

export type ProductKey = ProductTypeRecord['key'];

/** The types that the editor offers first. The others follow under "other". */
export const productOptions = ['membership', 'matchfee', 'ticket', 'pass', 'other'] as const;
export type ProductOption = (typeof productOptions)[number];

export const templates = ['fixed', 'fine', 'donation'] as const;
export type Template = (typeof templates)[number];

export const isTemplate = (key: string | undefined): key is Template => templates.some((one) => one === key);

export const kindIcons = {
  'id-card-outline': idCardOutline,
  'football-outline': footballOutline,
  'ticket-outline': ticketOutline,
  'albums-outline': albumsOutline,
  'gift-outline': giftOutline,
  'shirt-outline': shirtOutline,
  'warning-outline': warningOutline,
  'heart-outline': heartOutline,
};

/** The icon of each type. All of them are in `kindIcons`. */
export const iconOf: Record<ProductKey | 'other', keyof typeof kindIcons> = {
  membership: 'id-card-outline',
  matchfee: 'football-outline',
  ticket: 'ticket-outline',
  pass: 'albums-outline',
  other: 'gift-outline',
  fixed: 'shirt-outline',
  fine: 'warning-outline',
  donation: 'heart-outline',
};

/** The type of product for each value that a caller can pass to the editor. */
export const askedFor: Record<ProductInput, ProductKey> = {
  membership: 'membership',
  matchFee: 'matchfee',
  ticket: 'ticket',
  merchandise: 'fixed',
  donation: 'donation',
  pass: 'pass',
  fine: 'fine',
};

/** Resets the fields that this type of product doesn't use, because the type may have changed. */
export function withoutUnwanted(product: Product, key: ProductKey): Product {
  const isPlain = key === 'fine' || key === 'donation';
  const open = { treasurerProduct: false };
  return {
    ...product,
    ...(key !== 'membership' && {
      ...open,
      requiredByTeams: false,
      concessionaryProducts: product.concessionaryProducts.map((row) => ({ ...row, ...open })),
    }),
    ...(key !== 'matchfee' && key !== 'ticket' && { canDefer: false }),
    ...(key === 'ticket' && { contactLabelIds: [] }),
    ...((key === 'ticket' || isPlain) && { boughtContactLabelIds: [] }),
    ...(isPlain && { concessionaryProducts: [] }),
  };
}
