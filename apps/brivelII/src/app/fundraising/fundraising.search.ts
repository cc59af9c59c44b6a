/*
 * Supplies the entries through which a search leads to the fundraising screens. An entry joins an
 * `appPath` to a block of English and Spanish search phrases, separated by commas, and holds no
 * logic of its own. Phrases may occur in more than one entry: "apoyar al club" belongs both to the
 * fundraising page and to the payments page.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * `satisfies` checks the list against `SearchEntry` without widening its type, so a misspelled key
 * fails when compiling. Optional keys can stay out, as `title` does for 'donate'. Only 'giftAid'
 * names a right in `needs`.
 */
export default [
  {
    name: 'fundraising',
    title: 'fundraising.title',
    icon: 'gift-outline',
    opens: { appPath: '/app/fundraising' },
    words: `
      crowdfunding, micromecenazgo,
      raise money, lottery, raffle, donate, donation, support the club, get money for the club,
      earn money,
      recaudar fondos, lotería, rifa, donar, donación, apoyar al club, ganar dinero para el club,
      bring in more money, sell scratch cards, sponsored run, cake sale money, conseguir dinero,
      carrera solidaria
    `,
  },
  {
    name: 'donate',
    icon: 'heart-outline',
    opens: { appPath: '/app/payments' },
    isHelp: true,
    words: `
      give the team some money,
      support the club with money,
      apoyar al club,
      tip jar, last will, in memory of, sponsor a child, give old equipment,
      herencia, en memoria, apadrinar,
      donate money, give money to the club, gift, spend money, support financially,
      contribution, donar dinero, dar dinero al club, aportación, donativo, apoyar económicamente
    `,
  },
  {
    name: 'giftAid',
    title: 'clubGiftAid.title',
    icon: 'gift-outline',
    opens: { appPath: '/app/manage/swiftAid/club' },
    needs: ['canEditProducts'],
    askInstead: 'administrator',
    words: `
      gift aid, tax relief, tax on donations, charity, hmrc, claim tax,
      desgravación, impuestos de las donaciones, reclamar impuestos,
      donation receipt, tax certificate for a donor, recibo de una donación, certificado de donación,
      list of donations
    `,
  },
  {
    name: 'rewards',
    title: 'rewards.title',
    icon: 'gift-outline',
    opens: { appPath: '/app/rewards' },
    words: `
      discounts for members, descuentos para socios,
      shopping, discounts, vouchers, cashback,
      compras, descuentos, cupones
    `,
  },
] satisfies SearchEntry[];
