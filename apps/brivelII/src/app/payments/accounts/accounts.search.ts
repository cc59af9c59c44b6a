/*
 * Entries that lead a search to the club's payment tools: the bank and card accounts, taking
 * payments, and the accounting link. Each entry pairs its title, text and icon with a block of
 * phrases that people may type, in English and Spanish. Two entries point to a `tool`, while the
 * one for taking payments names a function under `opens` and a right under `needs`.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * Commas part the phrases in `words`, and the line breaks and indentation belong to the string
 * too, so a new line of phrases has to end with a comma unless it is the last. Without it, two
 * phrases would run into one. `satisfies` checks the entries against the type and still keeps the
 * exact shape of each for whoever imports the list.
 */
export default [
  {
    name: 'accounts',
    title: 'clubTools.tools.accounts',
    text: 'clubTools.about.accounts',
    icon: 'business-outline',
    tool: 'accounts',
    askInstead: 'administrator',
    words: `
      change the club’s bank account, cambiar la cuenta bancaria del club,
      bank account of the club, connect a bank, stripe, gocardless, card payments, direct debit,
      payouts, where does the money go, iban of the club, set up bank, payment provider,
      bank details of the club, change the bank,
      cuenta del club, conectar el banco, cuenta bancaria, pagos con tarjeta, domiciliaciones,
      dónde va el dinero, iban del club, datos bancarios del club, cambiar de banco,
      bank account for the fees, cuenta para las cuotas,
      new bank, our bank has changed, where do payments go, which account gets the money,
      poner la cuenta del club, adónde va el dinero, hemos cambiado de banco,
      bank, bank account, stripe login, iban, banco,
      titular de la cuenta,
      change the bank account,
      where is the money sent, donde llega el dinero
    `,
  },
  {
    name: 'takePayments',
    title: 'clubTools.tools.brivelPay',
    text: 'clubTools.about.brivelPay',
    icon: 'card-outline',
    opens: { funcName: 'brivelPay' },
    needs: ['canEditProducts'],
    words: `
      set up payments, accept payments, collect money online, take money, start taking money,
      activate payments, online payments,
      configurar pagos, aceptar pagos, cobrar por internet, empezar a cobrar, activar pagos,
      pagos en línea,
      bizum, google pay, how can members pay, cómo pueden pagar los socios,
      members should pay online, start charging, money by card, can we take cards, que paguen con tarjeta,
      empezar a cobrar cuotas,
      accept cards, pay online, take payments, pagos online, cobrar con tarjeta,
      pay button, pay by phone, let parents pay in app, que paguen en la app, botón de pago,
      pagar con el móvil,
      paypal,
      como cobro,
      get paid online
    `,
  },
  {
    name: 'xero',
    title: 'clubTools.tools.xero',
    text: 'clubTools.about.xero',
    icon: 'calculator-outline',
    tool: 'xero',
    words: `
      bookkeeping, accounting software, account codes,
      contabilidad, programa de contabilidad,
      connect xero, quickbooks, sage, accounting program, conectar la contabilidad,
      export to datev, pasar a contaplus
    `,
  },
] satisfies SearchEntry[];
