/*
 * Supplies the payments part of the app search as plain data: each entry joins a name and an icon
 * to the phrases, in English and Spanish, that people may type. Most entries also say what to
 * open, either a path, with a separate desktop path for some, or a named function, and which
 * rights they need. Entries marked as help describe a task or a question, and several share one
 * screen with an ordinary entry: cancelling a fine, recording cash and reducing a price lead to
 * the same path as the list of who owes money. Nothing runs here, so the code that imports the
 * array decides how the fields are used.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * Phrases in `words` are separated by commas, not by line breaks: "injured all season" runs over
 * two lines in the refund entry, so splitting by line would cut it. Some phrases stand in two
 * entries on purpose of meaning, such as "annual accounts" under both reports and club money, so a
 * phrase doesn't identify one entry. Apostrophes are the curly kind, which differs from a typed
 * straight one in a plain string comparison. The name `paymentCentre` and the tool and paths with
 * `paymentCenter` are separate strings; renaming one doesn't change the other. `satisfies` reports
 * a misspelt or missing field without widening the array's type.
 */
export default [
  {
    name: 'paymentCentre',
    title: 'paymentCentre.title',
    icon: 'wallet-outline',
    tool: 'paymentCenter',
    words: `
      finances, treasurer, overview of payments, who hasn’t paid, unpaid memberships, debts, invoices,
      outstanding, write to members without a paid membership, over 18 without membership,
      money overview, financial overview, memberships paid, who paid, who forgot to pay,
      adults who haven’t paid, members with unpaid fees,
      finanzas, tesorería, quién no ha pagado, cuotas sin pagar, deudas, facturas, pendientes,
      socios sin pagar, resumen económico, quién pagó, quién se olvidó de pagar
    `,
  },
  {
    name: 'paymentReports',
    icon: 'document-text-outline',
    opens: {
      appPath: '/app/manage/paymentCenter/reports',
      desktopPath: '/app/manage/md/paymentCenter/reports',
    },
    needs: ['canManagePayments', 'canManageSectionPayments'],
    words: `
      payments of last season, income this month, how much has come in, money received, accountant,
      list of all payments, quarter, vat, tax, payout, bank reconciliation,
      which payments belong to this payout, fees, find an old payment, statement, export payments,
      audit, monthly report, financial report, total revenue, turnover, cash flow, earnings,
      quarterly report, tax report, export for bookkeeping, bank transfers from stripe, bank statement,
      payout in the bank, transactions, all transactions, books, last month, old payment,
      year-end accounts,
      ingresos del mes, cuánto ha entrado, contable, gestoría, lista de pagos, trimestre, iva,
      abono en el banco, conciliación, comisiones, buscar un pago antiguo, exportar pagos,
      informe mensual, informe trimestral, facturación, movimientos, transacciones, extracto del banco,
      último mes, pago de la temporada pasada,
      annual accounts, figures of last year, auditors, sacar las cuentas del año, auditoría
    `,
  },
  {
    name: 'whoOwes',
    icon: 'cash-outline',
    opens: { appPath: '/app/teamPayments/individuals/-1' },
    needs: ['isTeamManager', 'canManagePayments', 'canManageSectionPayments'],
    words: `
      unpaid, not paid, remind people to pay, chase payments, late payers, overdue, debts, debtors,
      outstanding money, which families owe money, more than a month late, send a reminder, reminders,
      late payments, send reminders, payment reminder, dunning, overdue invoices, missing payments,
      people who didn’t pay, who didn’t pay, open invoices, remind everybody,
      quién no ha pagado, recordar el pago, morosos, impagados, reclamar pagos, deudas, retrasados,
      recordatorio de pago, facturas vencidas, pagos que faltan, quién no pagó, facturas abiertas
    `,
  },
  {
    name: 'teamPayments',
    title: 'search.teamPayments',
    icon: 'card-outline',
    opens: { appPath: '/app/teamPayments' },
    needs: ['isTeamManager', 'canManagePayments', 'canManageSectionPayments'],
    words: `
      money of my team, match fees, training fees, passes, who has a pass,
      dinero del equipo, cuotas de partido, abonos, quién tiene abono
    `,
  },
  {
    name: 'unpaidMemberships',
    icon: 'id-card-outline',
    opens: { appPath: '/app/teamPayments/memberships/-1' },
    needs: ['isTeamManager', 'canManagePayments', 'canManageSectionPayments'],
    words: `
      unpaid memberships, who has a membership, members without membership, subs not paid, dues,
      annual fee paid, who didn’t pay the membership, missing membership fees, who paid the yearly fee,
      cuotas sin pagar, quién tiene cuota, socios sin cuota, cuota anual pagada, quién no pagó la cuota,
      cuotas que faltan
    `,
  },
  {
    name: 'chargePlayers',
    icon: 'wallet-outline',
    opens: { funcName: 'quickLinks' },
    needs: ['isTeamManager', 'canManagePayments', 'canManageSectionPayments'],
    words: `
      collect money for the trip, collect for a present, dinero para el viaje,
      whip round, a fiver from everybody, a tenner each, chip in, hacer un bote, bote del equipo,
      charge players, collect money, match fee, ask the team for £5 each, request a payment,
      invoice a member, send a bill, money for new balls, collect subs, charge those who played,
      assign a membership, request money, money request, new invoice, create an invoice,
      ask for a contribution, everybody pays £5, small contribution, match money,
      players pay for the game, extra charge, send a payment request, collect money for a gift,
      who played pays,
      cobrar, pedir 5 euros a cada uno, cuota del partido, enviar una factura, dinero para balones,
      recaudar del equipo, cobrar a los que jugaron, solicitar dinero, nueva factura, crear una factura,
      contribución, pedir una aportación, cada uno paga 5 euros, dinero del partido,
      invoice everybody, bill for everyone, factura para todos
    `,
  },
  {
    name: 'fineMember',
    title: 'adminMenu.fine',
    icon: 'warning-outline',
    opens: { funcName: 'fineMember' },
    needs: ['isTeamManager', 'canManagePayments', 'canManageSectionPayments'],
    words: `
      fine, penalty, punish, red card fine, late for kick-off, give a fine, sanction a player,
      punishment, disciplinary,
      multa, sanción, multar por tarjeta roja, castigo, sancionar, disciplina
    `,
  },
  {
    name: 'cancelFine',
    icon: 'arrow-undo-outline',
    opens: { appPath: '/app/teamPayments/individuals/-1' },
    needs: ['isTeamManager', 'canManagePayments', 'canManageSectionPayments'],
    isHelp: true,
    words: `
      take back a fine, appeal, delete an invoice, wrong charge, remove a charge, charged by mistake,
      cancel an invoice, undo a fine, fine was wrong, remove a fine, waive, withdraw a fine, appeal won,
      cancel the bill, credit,
      quitar una multa, retirar la multa, recurso, borrar una factura, cobro equivocado,
      anular una factura, deshacer una multa, anular multa, perdonar,
      stop charging somebody, no longer has to pay, dejar de cobrar a alguien
    `,
  },
  {
    name: 'recordCash',
    icon: 'cash-outline',
    opens: { appPath: '/app/teamPayments/individuals/-1' },
    needs: ['isTeamManager', 'canManagePayments', 'canManageSectionPayments'],
    isHelp: true,
    words: `
      somebody paid cash, paid on the pitch, mark as paid, bank transfer received, cash payment,
      paid by hand, cash, money in hand, paid at the bar, paid me in person, got cash,
      paid without the app, received money, enter a cash payment,
      pagó en efectivo, ha pagado en mano, marcar como pagado, transferencia recibida,
      dinero en metálico, en mano, me ha pagado, recibí dinero, pagó fuera de la aplicación
    `,
  },
  {
    name: 'refund',
    icon: 'arrow-undo-circle-outline',
    opens: {
      appPath: '/app/manage/paymentCenter/reports',
      desktopPath: '/app/manage/md/paymentCenter/reports',
    },
    needs: ['canManagePayments'],
    isHelp: true,
    askInstead: 'treasurer',
    words: `
      get my deposit back, deposit, didn’t play but paid, paid for nothing, half season, injured all
      season, cancelled trip, voucher, paid too much,
      fianza, pagué de más, pagué y no jugué, viaje cancelado, media temporada,
      cancel my ticket, return a ticket, can’t go to the party any more, camp was cancelled, training
      was cancelled money back, season cancelled, moved away and already paid,
      anular mi entrada, devolver una entrada, ya no puedo ir a la fiesta, se canceló el campamento,
      devolver la cuota,
      devolución de dinero,
      refund, reimburse, paid twice, double payment, money back, repay, charged twice, overpaid,
      return a payment, return money, chargeback, charged two times, paid two times, payed twice,
      wrong payment, overpayment, credit, cancel a payment, send money back,
      devolución, reembolso, ha pagado dos veces, pagado dos veces, reembolsar, devolver un pago,
      cobrado dos veces, devolver el dinero, pagó dos veces, pago equivocado, pago duplicado,
      anular un pago
    `,
  },
  {
    name: 'sponsorMoney',
    icon: 'receipt-outline',
    needs: ['canManagePayments'],
    isHelp: true,
    words: `
      invoice for a sponsor, receipt for a sponsor, sponsor money, sponsor payment, bill a company,
      invoice a company, sponsorship income, charge a sponsor, company name on an invoice, employer pays,
      invoice for an employer,
      factura para un patrocinador, recibo para un patrocinador, dinero del patrocinador,
      cobrar a un patrocinador, facturar a una empresa, pago del patrocinador, factura a nombre de una empresa
    `,
  },
  {
    name: 'clubExpenses',
    icon: 'wallet-outline',
    needs: ['canManagePayments'],
    isHelp: true,
    askInstead: 'treasurer',
    words: `
      I bought balls for the team, I paid for the balls, travel money, pay for coaching, compré material,
      pagué el balón, kilometraje,
      expenses, reimburse a coach, pay the referee, referee fee, paid out of my own pocket, club spending,
      what the club spends, petrol money, travel expenses, pay a coach, club bills, petty cash,
      gastos, pagar al árbitro, reembolsar a un entrenador, pagado de su bolsillo, gastos de viaje,
      gastos del club, pagar a un entrenador, facturas del club, caja chica
    `,
  },
  {
    name: 'clubMoney',
    icon: 'cash-outline',
    needs: ['canManagePayments'],
    isHelp: true,
    askInstead: 'treasurer',
    words: `
      budget, balance of the club, how much money do we have, cash box, money from the bar, bar takings,
      takings of the tournament, grant, subsidy, funding from the council, cash book, loan, savings,
      annual accounts,
      presupuesto, saldo del club, cuánto dinero tenemos, caja del club, dinero de la barra, subvención,
      ayuda del ayuntamiento, libro de caja, cuentas del año, préstamo
    `,
  },
  {
    name: 'workingHours',
    icon: 'time-outline',
    isHelp: true,
    words: `
      hours of a coach, working hours, timesheet, volunteer hours, do I get paid, wages, salary,
      pay for coaches, when do I get my money, hours worked,
      horas del entrenador, horas trabajadas, horas de voluntariado, me pagan, sueldo, nómina
    `,
  },
  {
    name: 'reducePrice',
    icon: 'pricetag-outline',
    opens: { appPath: '/app/teamPayments/individuals/-1' },
    needs: ['canManagePayments', 'canManageSectionPayments'],
    isHelp: true,
    words: `
      family can’t afford it, half the price, discount for a member, reduce an invoice, hardship,
      more time to pay, part payment, change the amount, credit note, arrangement, payment extension,
      let them pay later, poor family, make it cheaper, extend the due date,
      delay the payment for somebody, postpone a payment, instalments for one family, half the fee,
      special price, social rate, payment arrangement, deferral,
      familia que no puede pagar, mitad de precio, descuento para un miembro, más tiempo para pagar,
      pago parcial, cambiar el importe, rebaja, que paguen más tarde, familia sin dinero,
      más barato para alguien, retrasar un pago, media cuota, precio especial, aplazar,
      wrong amount on an invoice, correct an invoice, invoice is wrong, factura mal hecha, corregir una factura
    `,
  },
  {
    name: 'wrongTeamAmount',
    icon: 'people-outline',
    opens: { appPath: '/app/teamPayments/individuals/-1' },
    needs: ['isTeamManager', 'canManagePayments', 'canManageSectionPayments'],
    isHelp: true,
    words: `
      asked the team for the wrong amount, wrong amount for the whole team, charged everybody too much,
      charged the team too little, correct the amount for everybody, change all invoices at once,
      asked everybody for too much, wrong price for all players,
      importe equivocado para todo el equipo, cobré demasiado a todos, cobré de menos al equipo,
      corregir el importe de todos, cambiar todas las facturas a la vez
    `,
  },
  {
    name: 'failedPayments',
    icon: 'alert-circle-outline',
    opens: {
      appPath: '/app/manage/paymentCenter/autoPayDisputes',
      desktopPath: '/app/manage/md/paymentCenter/autoPayDisputes',
    },
    needs: ['canManagePayments'],
    words: `
      payment failed, autopay, direct debit failed, card declined, disputes, bounced payment,
      retry a payment, member disagrees, payment didn’t work, payment problem, why did the payment fail,
      monthly fee wasn’t paid, rejected, unsuccessful payment, charge failed, failed transaction,
      returned debit,
      pago fallido, tarjeta rechazada, recibo devuelto, repetir un pago, reclamaciones,
      domiciliación fallida, el pago no funcionó, problema con un pago, por qué falló, rechazado,
      domiciliación devuelta
    `,
  },
  {
    name: 'orders',
    icon: 'cube-outline',
    opens: { appPath: '/app/teamPayments/fixed/-1' },
    needs: ['isTeamManager', 'canManagePayments', 'canManageSectionPayments'],
    words: `
      club jackets, who has ordered, who has collected, kit orders, sizes, hoodies, merchandise,
      handed out, clothing orders, order list, who wants a jacket, who got their shirt,
      order club jackets, jacket order, sizes of shirts, deliver, distribute clothing,
      chaquetas, quién ha pedido, tallas, pedidos de ropa, sudaderas, entregado, equipación,
      lista de pedidos, quién quiere chaqueta, repartir la ropa, pedir chaquetas, tallas de camisetas
    `,
  },
] satisfies SearchEntry[];
