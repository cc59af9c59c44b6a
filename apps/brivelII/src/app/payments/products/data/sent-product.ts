import type {
  Concession,
  ConcessionType,
  Product,
  ProductDisplayOptions,
  SentConcession,
  SentProduct,
} from '@common/wire/payments/products';

/** A concession as an editor has it: a new one has no record of its type yet. */
export type EditedConcession = Partial<Concession> & Partial<ConcessionType>;

/** A product as the server takes it, without what only the app knows. The given one stays as it was. */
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

/** Nothing when there is nothing in it. A lone order or age is something. */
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
