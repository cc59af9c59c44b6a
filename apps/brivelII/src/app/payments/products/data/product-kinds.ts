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

/** What a person chooses first. Goods, fines and donations are found among the others. */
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

/** Names of the icons above. */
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

/** By the words with which others ask for a new product. */
export const askedFor: Record<ProductInput, ProductKey> = {
  membership: 'membership',
  matchFee: 'matchfee',
  ticket: 'ticket',
  merchandise: 'fixed',
  donation: 'donation',
  pass: 'pass',
  fine: 'fine',
};

/** Without what this kind of product has no use for, whatever was chosen for another kind before. */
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
