import type {
  Concession,
  ConcessionType,
  Product,
  ProductDisplayOptions,
  SentConcession,
  SentProduct,
} from '@common/wire/payments/products';

/** A concession in an editor. A new one may have no id for its type yet. */
export type EditedConcession = Partial<Concession> & Partial<ConcessionType>;

/** Creates the copy of a product that is sent to the server, without fields that only the app uses. */
export function sentProduct(product: Product): SentProduct {
  const { instalmentPeriod, paymentDueDateTimestamp = -1 } = product;
  const sent = {
    ...product,
    displayname: product.displayName?.trim() || null,
    displayOptions: usedOptions(product.displayOptions),
  };
  const unsent: (keyof Product)[] = [
    ...(['productType', 'concessionaryProducts', 'clubMedias', 'displayName', 'fastMode'] as const),
  ];
  if (instalmentPeriod === -1) {
    unsent.push('instalmentPeriod');
  }
  if (paymentDueDateTimestamp === -1) {
    unsent.push('paymentDueDateTimestamp');
  }
  return without(sent, unsent);
}

export function sentConcession(row: EditedConcession): SentConcession {
  const { concession, stripeConcessionId = -1, concessionType = '', displayName, displayOptions } = row;
  const sent = {
    ...row,
    stripeConcessionId,
    concessionType,
    ...concession,
    displayname: displayName?.trim() || null,
    displayOptions: usedOptions(displayOptions),
  };
  return without(sent, ['concession', 'baseProductId', 'displayName']);
}

/** Removes the options that aren't set. Returns null if none are left. */
export function usedOptions(options: ProductDisplayOptions | null | undefined): ProductDisplayOptions | null {
  const used = Object.entries(options ?? {}).filter(([name, value]) => {
    if (name === 'minimumAge') return Number(value) > 0;
    return Array.isArray(value) ? value.length > 0 : !!value;
  });
  return used.length ? Object.fromEntries(used) : null;
}

function without<Fields extends object>(record: Fields, names: (keyof Fields)[]): Fields {
  const rest = { ...record };
  for (const name of names) {
    delete rest[name];
  }
  return rest;
}
