/**
 * Words that mean the same to somebody who searches, in English and Spanish. The search finds an entry with any word of a
 * line if the entry contains another word of this line. Each word may be in one line only.
 *
 * The search also recognises other forms of these words by their beginning. At the end are words that it would otherwise
 * confuse, such as "page" with "pago".
 */
export const synonyms = `
cancel, call off, called off, scrap, suspend, anular, cancelar, suspender
training, trainings, practice, practise, training session, drill session, session, sessions, entrenamiento, entrenamientos, entreno, entrenos, entrenar, lesson, lessons, class, classes, clase, clases, train, trains, trained, entrenamos
match, matches, game, games, fixture, fixtures, partido, partidos, encuentro
event, events, evento, eventos, activity, activities, actividad, actividades
monday, mondays, tuesday, tuesdays, wednesday, wednesdays, thursday, thursdays, friday, fridays, saturday, saturdays, sunday, sundays, lunes, martes, miércoles, jueves, viernes, sábado, sábados, domingo, domingos
when, what time, which day, what day, cuándo, qué hora, qué día
where, wheres, dónde
calendar, diary, schedule, timetable, calendario, agenda, horario
money, dinero
cash, metálico, efectivo, en mano
pay, paid, paying, payment, payments, settle, pagar, pago, pagos, pagado, pagan, abonar, pays, payer, payers, paga, pagas, pagada, pagadas, pagando, paguen, payed, pagados
unpaid, not paid, hasnt paid, havent paid, didnt pay, owe, owes, owing, owed, debt, debts, debtor, arrears, outstanding, sin pagar, no ha pagado, no han pagado, no pagan, deber, debe, deben, debo, deuda, deudas, moroso, morosos, impagado, impagados
bill, bills, invoice, invoices, factura, facturas
receipt, receipts, proof of payment, recibo, recibos, justificante, comprobante
refund, refunds, refunding, reimburse, reimbursement, money back, give back, give money back, giving money back, return money, devolver, devolver dinero, devolución, reembolso, reembolsar, dinero de vuelta, get money back, refundable
price, prices, cost, costs, how much, precio, precios, coste, cuesta, cuánto cuesta, cuánto vale
membership, memberships, fee, fees, dues, subs, subscription, subscriptions, cuota, cuotas, membresía
member, members, person, people, somebody, someone, miembro, miembros, socio, socios, socia, persona, personas, gente, alguien
player, players, jugador, jugadora, jugadores
child, children, kid, kids, son, daughter, grandson, granddaughter, grandchild, grandchildren, grandkids, boy, boys, girl, girls, junior, juniors, hijo, hija, hijos, niño, niña, niños, crío, peque, nieto, nieta, nietos, chico, chicos, chica
teenager, teen, teenage, adolescente, adolescentes
parent, parents, mother, father, mum, mom, mums, dad, dads, guardian, guardians, padre, madre, padres, madres, mamá, papá, tutor, tutores
partner, wife, husband, spouse, marido, mujer, esposa, esposo, pareja
grandmother, grandfather, grandma, grandpa, grandad, granddad, gran, granny, nan, grandparent, grandparents, abuela, abuelo, abuelos
separated, divorce, divorced, separation, ex, custody, separados, divorcio, divorciados, custodia
coach, coaches, trainer, trainers, manager, managers, entrenador, entrenadora, entrenadores, míster, responsable, teacher, profe, profesor, profesora, instructor, instructora
team, teams, equipo, equipos, plantilla
squad, squads, made the team, make the team, lineup, line up, starting eleven, starting 11, starting xi, first eleven, team sheet, teamsheet, alineación, once inicial, convocatoria, formation, formación
pick, choose, select, selection, elegir, escoger, seleccionar, convocar
group, groups, grupo, grupos
section, sections, department, division, sección, secciones
venue, venues, pitch, pitches, ground, grounds, field, fields, court, courts, stadium, location, campo, campos, pista, pabellón, sede, instalación, instalaciones, lugar, lugares, cancha, hall, halls, gym, gyms, gimnasio, polideportivo
address, addresses, dirección, direcciones, domicilio
directions, route, get there, how to get, map, way, cómo llegar, cómo se llega, ruta, mapa, camino, how do i get to, how do i get there, how to get to, cómo llego, cómo se va
phone, phones, mobile, telephone, cell, cellphone, smartphone, móvil, teléfono, celular, número de teléfono, tel
email, emails, mail, mails, e mail, correo, correos, correo electrónico
log out, logout, log off, logoff, sign out, signout, sign off, cerrar sesión, cerrar la sesión, desconectar, desconectarme
log in, login, log on, sign in, signin, password, contraseña, iniciar sesión, entrar
message, messages, mensaje, mensajes
write, text, texting, contact, escribir, contactar, writes, writing, texts, escribo, escribe
tell, tells, say, says, decir, avisar, dile, digo
notification, notifications, alert, alerts, push, notificación, notificaciones, aviso, avisos, alerta
everybody, everyone, all members, whole club, entire club, all, todos, todo el club, todo el mundo
new, add, create, make, set up, meter, meto, metemos, añadir, agregar, nuevo, nueva, nuevos, nuevas, crear, hacer, poner, made, makes, making
delete, remove, erase, take down, take off, take out, get rid of, kick out, throw out, eliminar, borrar, quitar, echar
change, edit, update, correct, modify, amend, alter, cambiar, cambio, editar, modificar, corregir, actualizar, rectificar
attendance, roll call, take the register, presence, present, absent, absence, absences, asistencia, pasar lista, presente, ausencias, faltas
sign up, signup, signing up, registration, enrol, enroll, enrolment, join, joining, inscribir, inscripción, inscribirse, apuntar, apuntarse, apuntarme, matricular, matrícula, registrar, dar de alta, alta
available, availability, disponible, disponibilidad
answer, answers, reply, replies, respond, response, responses, rsvp, contestar, contestado, responder, respuesta, respuestas
remind, reminder, reminders, chase, chasing, nudge, recordar, recordatorio, recordatorios
overdue, late payment, late payers, vencido, atrasado, retrasado
result, results, score, scores, scoreline, resultado, resultados, marcador, tanteo
goal, goals, scorer, scorers, goalscorer, gol, goles, goleador, goleadores
statistics, statistic, stats, figures, estadística, estadísticas
photo, photos, picture, pictures, pic, pics, image, images, foto, fotos, fotografía, imagen, imágenes
video, videos, film, vídeo, vídeos
injury, injuries, injured, hurt, sore, ankle, knee, lesión, lesiones, lesionado, lesionada, broken leg, broken arm, sprained, twisted, concussion, torn ligament, esguince, fractura, rodilla, tobillo, wrist, shoulder, hamstring, groin, calf, elbow, muñeca, hombro, codo, cadera, pie, dedo
ill, sick, unwell, illness, poorly, enfermo, enferma, malo, mala, enfermedad, fever, flu, covid, threw up, throwing up, vomited, stomach ache, headache, fiebre, gripe, resfriado, resfriada, vomitado, chickenpox, otitis, tonsillitis, pink eye, lice, virus, infection, tos, piojos, varicela, anginas, barriga, vómitos, migraine, migraña, feels bad, se encuentra mal, cough, coughing, sore throat, runny nose, nauseous, diarrhea, diarrhoea, dolor de garganta, mocos, diarrea
holiday, holidays, vacation, vacations, vacaciones
away game, away match, away ground, partido fuera, campo contrario
medical, health, allergy, allergies, allergic, asthma, médico, médica, médicos, salud, alergia, alergias, alérgico, asma
document, documents, docs, file, files, pdf, documento, documentos, archivo, archivos, fichero
folder, folders, carpeta, carpetas
spreadsheet, spreadsheets, excel, csv, hoja de cálculo
import, upload, importar, subir, cargar, imported, importing, importado, importados, importación
download, export, exporting, descargar, exportar, bajar
print, printing, imprimir
website, websites, web site, webpage, web page, homepage, site, web, página web, sitio web
sponsor, sponsors, sponsorship, patrocinador, patrocinadores, patrocinio
poster, posters, flyer, flyers, graphic, graphics, cartel, carteles, gráfico
ticket, tickets, entrada, entradas, boleto, boletos
party, festival, gala, parties, ball, dinner, social, socials, barbecue, fiesta, fiestas, cena, baile, barbacoa
trip, trips, tour, excursion, viaje, viajes, excursión
camp, camps, campamento, campus
volunteer, volunteers, volunteering, voluntario, voluntaria, voluntarios, helper, helpers, lend a hand, give a hand, echar una mano, ayudante, ayudantes
instalment, instalments, installment, installments, in parts, ten parts, monthly, per month, every month, payment plan, plazos, a plazos, mensual, mensuales, fraccionar, mes a mes
bank, banco, bancaria
card, cards, tarjeta, tarjetas
direct debit, direct debits, standing order, domiciliación, domiciliar, recibo domiciliado
discount, discounts, reduction, reduced, concession, concessions, cheaper, descuento, descuentos, rebaja, reducido, más barato
hardship, cant afford, cannot afford, too expensive, no puedo pagar, no puede pagar, no pueden pagar, demasiado caro, expensive, caro, cara, cant pay, cannot pay, cheap
tax, taxes, vat, iva, impuesto, impuestos
accountant, accounting, bookkeeping, accounts department, contable, contabilidad, gestoría
income, revenue, earnings, takings, ingresos
donation, donations, donate, donativo, donar, donación, donaciones
fine, fines, penalty, multa, multas, multar, fined
shirt, shirts, jersey, jerseys, kit, kits, clothing, clothes, jacket, jackets, hoodie, hoodies, merchandise, merch, uniform, camiseta, camisetas, ropa, equipación, chaqueta, chaquetas, sudadera, sudaderas, chándal, shorts, socks, tracksuit, coat, sweater, sweatshirt, abrigo, pantalón, medias
shop, store, tienda
order, orders, pedido, pedidos
buy, purchase, comprar, compra
season, seasons, temporada, temporadas
administrator, administrators, admin, admins, administrador, administradora, administradores
treasurer, treasurers, tesorero, tesorera
roles, role, rights, permission, permissions, access, cargo, cargos, permiso, permisos, acceso
invite, get people in, bring people in, meter gente, invites, inviting, invitation, invitations, invitar, invitación, invitaciones
leave, leaving, quit, quitting, resign, stop playing, stops playing, give up, dont want to play, doesnt want to play, no quiero jugar, no quiere jugar, dejar, abandonar, darme de baja, darse de baja, desapuntar, desapuntarme, desapuntarse, dar de baja, baja, salirme, dimitir, no quiero seguir, no quiere seguir, no quiere ir, no quiere volver, doesnt want to go, dont want to continue, ya no juega, ya no juego
block, blocking, bloquear, ban, banned, banning, expel, expelled, expulsar, expulsado
bullying, bullied, bully, harassment, harassed, harass, acoso, acosan, acosando
chat, chats, conversation, conversations, conversación, conversaciones, groupchat, group chat, teamchat, team chat, chat de grupo, chat del equipo
poll, polls, vote, voting, survey, encuesta, encuestas, votación, votar
settings, setting, preferences, options, ajustes, configuración, preferencias, opciones
language, languages, idioma, idiomas, lengua
lift, lifts, ride, carpool, car pool, car share, car sharing, room in the car, compartir coche, drive, drives, driving, driver, drivers, conducir, conduce
collect, collects, collected, collecting, pick up, picks up, picked up, picking up, pickup, fetch, recoger, recoge, recogida
charge, charges, charging, ask for money, collect money, collecting money, cobrar, cobro, cobros
visitor, visitors, guest, guests, visitante, visitantes, invitado, invitados
deadline, deadlines, cut off, fecha límite, plazo
move, moves, moving, reschedule, rescheduled, postpone, postponed, mover, aplazar, trasladar
duplicate, duplicates, duplicated, twice, double, duplicado, duplicada, dos veces, repetido
trial, taster, try out, tries out, trying out, try training, prueba, probar
standings, league table, ranking, clasificación, tabla de la liga
committee, board, directiva, junta, junta directiva
meeting, meetings, agm, annual meeting, reunión, reuniones, asamblea, junta general
meet, meeting point, meeting place, punto de encuentro, quedar, quedamos
newsletter, circular, announcement, boletín, comunicado
help, tutorial, instructions, ayuda, instrucciones
article, articles, news story, artículo, noticia
report, reports, informe, informes
crest, badge, logo, emblem, escudo, emblema, logos
colour, colours, color, colors, colores
check in, checkin, checked in, check ins, registro de entrada
code, codes, código, códigos
birthday, birthdays, date of birth, birth date, dob, cumpleaños, fecha de nacimiento
name, names, surname, nombre, apellido, nombres
account, accounts, cuenta, cuentas
profile, perfil
privacy, gdpr, data protection, personal data, privacidad, protección de datos, datos personales
gift aid, giftaid
page, pages, página, páginas
news, noticias, novedades
ad, ads, advert, adverts, advertisement, advertise, anuncio, anuncios, anunciar, publicidad
post, posts, publish, publishing, publicar, publicación, publicaciones
inform, information, info, informar, información
record, records, registrar pago
place, places, seat, seats, plaza, plazas
part, parts, parte, partes
manage, managing, gestionar
archive, archived, archivar
fill, filled, fill in, rellenar
appoint, nombrar
amount, importe
country, país
end, fin, final
rota, rotas, shift, shifts, turno, turnos
instagram, insta, facebook, tiktok, social media, redes sociales
number, numbers, número, números
date, dates, fecha, fechas
data, datos
car, cars, coche, coches
letter, letters, carta, cartas
minutes, acta, actas
signature, signatures, signed, firma, firmas, firmar, firmen, firmado
undo, revert, deshacer
repeat, repeating, repetir
organise, organiser, organising, organize, organizer, organizar
together, juntos, juntas
receive, received, recibir, recibe, recibido
food, comida, comidas, comer, eat, eating, lunch, drink, drinks, bebida, bebidas, meal
come, comes, coming, came, viene, vienen, venir, vengo, venido
comment, comments, comentario, comentarios
install, instalar
turn, turned
under
banner
ticker
state
due
set
log
stand
roll
papers
entre
mal
sabe, saber
balls, balón, balones, pelota, pelotas, ball bag, cones, conos
dont see, cant see, do not see, cannot see, cant find, doesnt show, no veo, no aparece, no sale, no encuentro
pushed, kicked, punched, slapped, beaten up, gets hit, got hit, pega, pegan, pegó, pegado, empujó, empujan, patada
mean, cruel, nasty, se burlan, burlas, tease, teasing, teased, mocked, laughed at
afraid, scared, fear, miedo, asustado, asustada
pick me up, bring me home, take me home, llevar a casa
playdate, sleepover, birthday party, cumple, fiesta de cumpleaños
tired, exhausted, cansado, cansada
uncomfortable, incómodo, incómoda
beginner, beginners, principiante, principiantes
laugh, laughs, laughing, se ríen, risas
bother, bothers, bothering, bothered, annoy, annoys, annoying, annoyed, pester, molesta, molestan, molestar, molestando, molestado
championship, championships, campeonato, campeonatos
talk, talks, talking, speak, speaks, speaking, hablar, hablo, habla
yell, yells, yelled, yelling, shout, shouts, shouted, shouting, scream, screams, grita, gritan, gritar, gritó
rude, unfriendly, unfair, maleducado, borde, injusto, aggressive, humiliates, humiliated, disrespectful, agresivo, agresiva, humilla, falta al respeto
angry, mad, upset, enfadado, enfadada
size, sizes, talla, tallas, too small, too big, doesnt fit
boots, shoes, cleats, botas, zapatillas, shin guards, shin pads, espinilleras
gear, equipment, material
snack, snacks, oranges, cake, cakes, merienda, meriendas, naranjas, tarta, pastel
friend, friends, buddy, cousin, girlfriend, boyfriend, amigo, amiga, amigos, amigas, primo, prima, novio, novia, mate, mates
work, job, trabajo
school, colegio, cole, instituto, schools, escuela
exam, exams, examen, exámenes
rain, raining, rained, rains, lluvia, llueve, weather, rained off, rain off, snow, snowing, fog, storm, thunderstorm, ice, icy, frozen, frost, hail, flooded, waterlogged, under water, heatwave, lloviendo, nieve, niebla, tormenta, helado, inundado
complain, complaint, complaints, queja, quejas, quejarme, reclamación, complains, complaining, quejarse
wrong, incorrect, mistake, mistakes, equivocado, equivocada, incorrecto, typo, misspelt, misspelled, spelt wrong, mal escrito, me he equivocado, me equivoqué
forgot, forgotten, olvidé, olvidó, olvidado, olvidada
lost, perdido, perdida, perdí, perdió
parking, park, parked, aparcar, aparco, aparcamiento, car park, park the car
clubhouse, local
dog, dogs, perro, perros
tv, stream, streaming, live stream, retransmisión
play, plays, played, playing, jugar, juega, juego, juegan, jugamos, jugó, jugado
sub, substitute, substitutes, suplente, suplentes, sustituto, sustituta
cry, cries, crying, llora, lloran
sound, sounds, sonido, suena, sonar, sonando
broken, broke, roto, rotos
problem, problems, doesnt work, not working, bug, error, errors, crash, crashes, problema, problemas, no funciona
first, primer, primera, primero
appointment, appointments, cita, citas, dentist, orthodontist, dentista, ortodoncista, appt
bote
care, carer
tick, ticks
tall
fila, filas
cant come, cant play, no puedo jugar, no puede jugar, cant make, cant go, cant attend, cannot come, wont come, wont be there, wont make, not coming, not going, isnt coming, no puedo ir, no puede ir, no podemos ir, no podré ir, no voy, no va, no vamos, no viene, no iremos, no irá, no vendrá, cannot play, no pueden jugar, cant practice, cant train, no puedo entrenar, no puede entrenar, unable to come, unable to attend, wont be coming, will miss, missing practice, not playing, not able to play, not training, wont be, will not be, not free, busy, ocupado, ocupada, no estará, no estaré, no estaremos, cant do, not able to come
pedir, pido, pide, pedí, pidió
five
ten
look
form, forms, formulario, formularios
wages, salary, salaries, get paid, getting paid, sueldo, sueldos, nómina
step down, resign from, resigning from, dimisión
rules, bylaws, statutes, constitution, rulebook, code of conduct, normas, estatutos, reglamento, código de conducta
policy, policies, política, políticas
referee, referees, ref, refs, umpire, umpires, linesman, linesmen, árbitro, árbitra, árbitros
key, keys, llave, llaves
goalkeeper, goalkeepers, goalie, keeper, portero, portera
bus, minibus, buses, autobús, autocar
conductor, conductores
exchange, swap, trade, intercambiar, cambiazo
start, starts, begin, begins, beginning, starting, empezar, empieza, empezamos, comenzar, comienza
finish, finishes, ends, over, termina, terminar, acaba, acabar
earlier, early, antes, temprano
late, later, tarde
arrive, arrives, arrived, reach, reaches, llegar, llega, llegado, llegan
bar, tea stand, tea hut, tea bar, snack bar, snack stand, tuck shop, kiosk, grill, stall, barra, quiosco, cantina, chiringuito, puesto
list, lists, overview, lista, listas, listado, listados
year, years, yearly, annual, annually, año, años, anual, anuales
free, for free, free of charge, gratis, gratuito, gratuita
in charge, responsible, runs the club, who decides, quién manda, quién decide, encargado, encargada
chairman, chairwoman, chair, president, chairperson, presidente, presidenta, presidencia
secretary, secretaries, secretario, secretaria
family, families, household, familia, familias
council, town hall, city hall, municipality, ayuntamiento
insurance, insured, insurer, seguro, póliza, aseguradora
licence, licences, license, licenses, player pass, licencia, licencias, ficha federativa
federation, association, governing body, federación, asociación
accident, accidents, accidente, accidentes
opponent, opponents, opposition, rival, rivales, contrario
win, wins, won, winning, victory, ganar, ganado, ganamos, ganó
lose, loses, lost the match, perder el partido, hemos perdido, perdimos
quid, pounds, pound, euros, euro, fiver, tenner, pound sterling
transfer, transfers, transferred, bank transfer, wire, transferencia, transferencias
company, companies, firm, employer, business, empresa, empresas
old, older, previous, antiguo, antigua, antiguos, anterior, anteriores, viejo, vieja, viejos
send, sends, sending, forward, enviar, envío, mandar, mando
share, sharing, compartir
book, booking, reserve, reservation, hire, rent, renting, reservar, reserva, alquilar, alquiler
waiting, queue, pending, espera, esperando, pendiente, pendientes
adult, adults, grown ups, seniors, over 18, adulto, adultos, adulta, mayores de edad
women, woman, womens, ladies, mujeres, femenino, femenina, chicas
men, mens, hombres, masculino
age, ages, aged, years old, edad, edades
hour, hours, hora, horas
statement, extract, extracto
donor, donors, donante, donantes
cheque, cheques, check payment, talón, mail a check, send a check, by check, write a check
club house, pavilion, local del club, sede social
floodlights, lights, focos, luces
captain, captains, capitán, capitana
tournament, tournaments, cup, torneo, torneos, copa
friendly, friendlies, amistoso, amistosos
league, leagues, liga, ligas
join date, joined on
link, links, enlace, enlaces
button, buttons, botón, botones
note, notes, nota, notas
question, questions, pregunta, preguntas
budget, budgets, presupuesto
grant, grants, subsidy, subvención, subvenciones
vice president, deputy, vicepresidente, vicepresidenta, suplente del presidente
strike, huelga
appearance, aspecto, apariencia
trophy, trophies, medal, medals, trofeo, trofeos, medalla, medallas
coins, monedas
profit, beneficio, ganancias
disability, disabilities, special needs, discapacidad
colaborar, collaborate, participar
boss, jefe, jefa
comms, communications, comunicación
keep, keeps
forma, formas
libre, libres
libro, libros
pass, passes
type, types, typed
accept, accepts, accepted, approve, approved, admit, let people in, let in, aceptar, aprobar, admitir, dejar entrar
decline, declined, reject, rejected, refuse, refused, turn down, rechazar, rechazado, rechazada
connect, connecting, link up, conectar, vincular
hide, hidden, ocultar, esconder
replace, replacement, reemplazar, sustituir
ask, asks, asking, preguntar, pregunto
request, requests, solicitud, solicitudes, petición, who wants to join, who wants in, quién quiere apuntarse, quién quiere entrar
plan, planning, planificar, programar, plans
ubicación
already paid, already payed, ya he pagado, ya pagué, ya lo pagué, ya está pagado
didnt get, didnt receive, not getting, never got, dont get, doesnt get, dont arrive, doesnt arrive, not arriving, didnt arrive, no me llega, no me llegan, no me llegó, no recibo, no recibe
kickoff, kick off
`;

/** These words may stand within a synonym with several words, as in "log me out". */
export const fillWords = 'me my it someone somebody them him her the a an our your his el la los las mi mis';

/** Words that say nothing about what somebody is looking for. */
export const commonWords = `
a an the i im ive id me my mine myself we us our you your he she it its his her him them they their this that these those
how do does did done can could cant cannot may might must need needs want wants would like should will wont shall please
is are was were be been being am have has had having get gets got getting to for from of off in on at by with about into and or but so if as
what whats which who whos whom whose why there here not no dont doesnt didnt isnt arent any some just also still now again
soccer football basketball handball volleyball hockey rugby cricket netball tennis swimming fútbol baloncesto balonmano voleibol tenis natación
next something anything right let per quite thing things really very going gonna wanna tmrw hi hello thanks
see view show find look looking search check go going let lets know put give take takes taken took enter
yet already against too very really much than every each both during after before until since while because
said told things stuff ok pls maybe got still ever even
tonight today tomorrow yesterday week weeks weekend weekends month months last mon tue wed thu fri sat sun monday tuesday wednesday thursday friday saturday sunday
el la los las lo un una unos unas de del al en con por para sin y o u e que qué como cómo quien quién quienes cual cuál
yo tú mi mis tu tus su sus me te se le les nos nuestro nuestra mío es son soy está están estoy ser estar hay ha han he haber tengo tiene tienen tener
quiero quiere quieren quisiera queremos puedo puedes puede podemos pueden poder tenemos tenga necesito necesita necesitamos
debería gustaría voy va ir no ya muy más pero este esta estos estas ese esa eso esto
ver mirar encontrar buscar saber veo ves vemos busco encuentra sé algo cosa cosas próximo próxima próximos hola gracias
todavía aún vez también tampoco tan tanto cada durante después hasta desde mientras porque nada quizás
january february march april may june july august september october november december
enero febrero marzo abril mayo junio julio agosto septiembre octubre noviembre diciembre
hoy mañana ayer semana semanas mes meses último última últimos últimas pasado pasada finde menos dado lunes martes miércoles jueves viernes sábado domingo
`;
