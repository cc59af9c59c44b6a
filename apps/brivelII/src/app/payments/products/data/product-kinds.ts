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

export const isTemplate = (key: string | undefined): key is Template =>
  templates.some((template) => template === key);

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
export const iconByType: Record<ProductKey | 'other', keyof typeof kindIcons> = {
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
export const typeByInput: Record<ProductInput, ProductKey> = {
  membership: 'membership',
  matchFee: 'matchfee',
  ticket: 'ticket',
  merchandise: 'fixed',
  donation: 'donation',
  pass: 'pass',
  fine: 'fine',
};

/** Resets the fields that this type of product doesn't use, because the type may have changed. */
export function resetUnusedFields(product: Product, typeKey: ProductKey): Product {
  const isFineOrDonation = typeKey === 'fine' || typeKey === 'donation';
  const isForEvents = typeKey === 'matchfee' || typeKey === 'ticket';
  const result = { ...product };
  if (typeKey !== 'membership') {
    result.treasurerProduct = false;
    result.requiredByTeams = false;
    result.concessionaryProducts = product.concessionaryProducts.map((concession) => ({
      ...concession,
      treasurerProduct: false,
    }));
  }
  if (!isForEvents) {
    result.canDefer = false;
  }
  if (typeKey === 'ticket') {
    result.contactLabelIds = [];
    result.boughtContactLabelIds = [];
  }
  if (isFineOrDonation) {
    result.boughtContactLabelIds = [];
    result.concessionaryProducts = [];
  }
  return result;
}
