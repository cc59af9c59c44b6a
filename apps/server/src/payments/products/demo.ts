import { ProductType } from '@common/product-type';
import { DAY_MS } from '@common/time';
import type { ClubMedia } from '@common/wire/media';
import type {
  ClubSeason,
  Concession,
  Product,
  ProductGroup,
  ProductTypeRecord,
} from '@common/wire/payments/products';
import { drawScene, type SceneKind } from '../../demo/scenes';
import { FileResponse } from '../../handlers';
import { createMedia } from '../../shared/media';
import { storageOf } from '../../shared/storage';
import type { World } from '../../world';

export const productTypes: ProductTypeRecord[] = [
  createProductType(ProductType.Membership, 'membership', 'Membership', 'What members pay for a season'),
  createProductType(ProductType.MatchFee, 'matchfee', 'Match Fee', 'What players pay for a match'),
  createProductType(ProductType.Ticket, 'ticket', 'Ticket', 'For trainings and socials'),
  createProductType(ProductType.Fine, 'fine', 'Fine', 'For a red card, or boots in the clubhouse'),
  createProductType(ProductType.Merchandise, 'fixed', 'Fixed', 'Shirts, balls and bottles'),
  createProductType(ProductType.Donation, 'donation', 'Donation', 'Money that people give to the club'),
  createProductType(ProductType.Pass, 'pass', 'Pass', 'For several events'),
];

function createProductType(
  stripeProductTypeId: number,
  key: ProductTypeRecord['key'],
  title: string,
  description: string,
) {
  return { stripeProductTypeId, key, title, description };
}

/** Makes up the products of a demo club. The ticket for the winter ball has to be the first one. */
export function createDemoProducts(world: World, club: string, [now, before]: ClubSeason[]): Product[] {
  const teams = world.teamsOf(club).filter(({ kind }) => kind === 'team');
  if (!teams.length || !now) return [];

  const isJunior = ({ name }: { name: string }) => /Under|Year|Mini/.test(name);
  const juniors = teams.filter(isJunior).map(({ teamId }) => teamId);
  const adults = teams.filter((team) => !isJunior(team)).map(({ teamId }) => teamId);
  const currency = world.clubs.get(club)?.currency.toLowerCase() ?? 'gbp';
  const products: Product[] = [];
  const add = (kind: ProductType, title: string, cost: number, fields: Partial<Product> = {}) => {
    const stripeProductId = products.length + 1;
    products.push({
      stripeProductId,
      stripeProductTypeId: kind,
      title,
      displayName: null,
      description: '',
      currency,
      vat: 0,
      cost,
      costCash: cost,
      clubSeasonId: now.clubSeasonId,
      instalmentCount: 1,
      instalmentCost: 0,
      instalmentPeriod: -1,
      instalmentPeriodType: 'MONTHS',
      availableFromTimestamp: -1,
      availableUntilTimestamp: -1,
      treasurerProduct: false,
      contactLabelIds: [],
      boughtContactLabelIds: [],
      concessionaryProducts: [],
      displayOptions: null,
      autoPay: kind !== ProductType.Ticket,
      clubMedias: [],
      currentStripeInvoiceProductId: 10_000 + stripeProductId,
      createdTimestamp: now.startTimestamp,
      deletedTimestamp: -1,
      ...fields,
    });
  };
  /** Creates other sizes or lower prices for the next product. */
  const options = (costs: Record<string, number>): { concessionaryProducts: Concession[] } => {
    const baseProductId = products.length + 1;
    const concessionaryProducts = Object.entries(costs).map(([concessionType, cost], at) => {
      const stripeProductId = 1000 * (at + 1) + baseProductId;
      const price = { cost, costCash: cost, currentStripeInvoiceProductId: 10_000 + stripeProductId };
      const concession = { stripeConcessionId: concessionIds[concessionType] ?? 9, concessionType };
      const row = { stripeProductId, baseProductId, title: concessionType, ...price, deletedTimestamp: -1 };
      return { ...row, concession };
    });
    return { concessionaryProducts };
  };
  const required = { requiredByTeams: true, requiredDueDate: now.startTimestamp + 45 * DAY_MS };
  const photo = (kind: SceneKind) => ({ clubMedias: [productPhoto(world, club, kind)] });
  const sold = { displayOptions: { paymentPage: true, newsfeed: true, checkout: true } };
  add(ProductType.Ticket, 'Winter ball ticket', 25, { canDefer: true });
  add(ProductType.MatchFee, 'Match fee', 8, options({ Student: 4 }));
  if (juniors.length) {
    add(ProductType.MatchFee, 'Junior match fee', 3, { contactLabelIds: juniors });
  }
  add(ProductType.Ticket, 'Social evening', 12, options({ 'Under 16': 6 }));
  add(ProductType.Ticket, 'Training session', 5);
  add(ProductType.Pass, '10-session training pass', 40, {
    displayOptions: { newsfeed: true, membershipOptions: true },
  });
  add(ProductType.Fine, 'Late for kick-off', 2);
  add(ProductType.Fine, 'Red card', 15);
  const forAdults = { contactLabelIds: adults, ...required };
  add(ProductType.Membership, 'Adult membership', 180, { ...options({ Student: 90 }), ...forAdults });
  add(ProductType.Membership, 'Junior membership', 95, { contactLabelIds: juniors, ...required });
  if (before) {
    add(ProductType.MatchFee, 'Match fee', 7, { clubSeasonId: before.clubSeasonId });
  }
  add(ProductType.Pass, '5-session training pass', 22, {
    displayOptions: { newsfeed: true, membershipOptions: true },
  });
  const hoodie = products.length + 1;
  add(ProductType.Merchandise, 'Club hoodie', 32, {
    ...photo('lineUp'),
    ...options({ Small: 32, Large: 32 }),
    displayOptions: {
      ...sold.displayOptions,
      selectionPrompt: 'Size',
      displayOrder: [1000 + hoodie, hoodie, 2000 + hoodie],
    },
    displayName: 'Medium',
    vat: 0.2,
    description: 'Warm, and in our colours.',
  });
  add(ProductType.Merchandise, 'Water bottle', 6.5, { ...sold, ...photo('training'), vat: 0.2 });
  add(ProductType.Donation, 'New floodlights', 10, {
    ...sold,
    ...photo('ground'),
    description: 'So that we can train in the winter.',
  });
  const instalments = { instalmentCount: 3, instalmentCost: 60, instalmentCostCash: 60, instalmentPeriod: 1 };
  add(ProductType.Membership, 'Adult membership in instalments', 60, {
    contactLabelIds: adults,
    ...instalments,
  });
  return products;
}

const concessionIds: Record<string, number> = { Student: 1, 'Under 16': 2, Small: 3, Large: 4 };

function productPhoto(world: World, club: string, kind: SceneKind): ClubMedia {
  const { dravoVoucherId, branding } = world.clubs.get(club)!;
  const colours: [string, string] = [branding.bgColor ?? '#7b1e3e', branding.highlight ?? '#8fcbec'];
  const folder = `clubs/${dravoVoucherId}/media/product-${kind}`;
  const path = `${folder}/originals/original.jpg`;
  storageOf(world).saveWhenNeeded(path, () => new FileResponse('image/svg+xml', drawScene(kind, 7, colours)));
  return createMedia(world, {
    dravoVoucherId,
    mediaDirectory: folder,
    thumbsDirectory: `${folder}/thumbnails`,
    optimisedDirectory: `${folder}/optimised`,
    thumbnailStatus: 'success',
    tags: 'PRODUCT',
    originalFileName: `${kind}.jpg`,
    originalExt: 'jpg',
    originalFileLocation: path,
    originalWidth: 1200,
    originalSize: 180_000,
    totalStorageSize: 240_000,
    mimeType: 'image/jpeg',
    orderIndex: 0,
  });
}

/** Groups the demo’s passes, so that they are sold as one product in several sizes. */
export function createDemoGroups(products: Product[]): ProductGroup[] {
  const passes = products.filter(({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Pass);
  const [first] = passes;
  if (!first || passes.length < 2) return [];

  const linkedProducts = passes.map(({ stripeProductId, title }) => ({
    stripeProductId,
    groupDisplayName: title,
  }));
  const heading = 'Training passes';
  const description = 'Cheaper than paying each time, and valid for the whole season.';
  return [
    {
      productGroupId: 1,
      clubSeasonId: first.clubSeasonId,
      heading,
      description,
      linkedProducts,
      clubMedia: null,
    },
  ];
}
