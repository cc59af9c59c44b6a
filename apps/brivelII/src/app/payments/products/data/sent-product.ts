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
export function toSentProduct(product: Product): SentProduct {
  const { instalmentPeriod, paymentDueDateTimestamp = -1 } = product;
  const unsentFields: (keyof Product)[] = [
    'productType',
    'concessionaryProducts',
    'clubMedias',
    'displayName',
    'fastMode',
  ];
  if (instalmentPeriod === -1) {
    unsentFields.push('instalmentPeriod');
  }
  if (paymentDueDateTimestamp === -1) {
    unsentFields.push('paymentDueDateTimestamp');
  }
  const fields = {
    ...product,
    displayname: product.displayName?.trim() || null,
    displayOptions: removeUnsetOptions(product.displayOptions),
  };
  return omitFields(fields, unsentFields);
}

export function toSentConcession(editedConcession: EditedConcession): SentConcession {
  const { concession, stripeConcessionId = -1, concessionType = '' } = editedConcession;
  const fields = {
    ...editedConcession,
    stripeConcessionId,
    concessionType,
    ...concession,
    displayname: editedConcession.displayName?.trim() || null,
    displayOptions: removeUnsetOptions(editedConcession.displayOptions),
  };
  return omitFields(fields, ['concession', 'baseProductId', 'displayName']);
}

/** Removes the options that aren't set. Returns null if none are left. */
export function removeUnsetOptions(
  options: ProductDisplayOptions | null | undefined,
): ProductDisplayOptions | null {
  const setOptions = Object.entries(options ?? {}).filter(([name, value]) => isOptionSet(name, value));
  return setOptions.length ? Object.fromEntries(setOptions) : null;
}

function isOptionSet(name: string, value: unknown): boolean {
  if (name === 'minimumAge') return Number(value) > 0;
  return Array.isArray(value) ? value.length > 0 : !!value;
}

function omitFields<Fields extends object>(record: Fields, names: (keyof Fields)[]): Fields {
  const remainingFields = { ...record };
  for (const name of names) {
    delete remainingFields[name];
  }
  return remainingFields;
}
