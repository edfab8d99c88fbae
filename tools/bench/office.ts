const CITIES = [
  'Sorocaba',
  'Londrina',
  'Pelotas',
  'Caruaru',
  'Santarém',
  'Uberaba',
  'Joinville',
  'Ilhéus',
  'Petrolina',
  'Criciúma',
]
const PEOPLE = [
  'Marlene Duarte',
  'Otávio Brandão',
  'Célia Moura',
  'Rui Sampaio',
  'Dalva Teles',
  'Jonas Viana',
  'Beatriz Lobo',
]
const FIRMS = [
  'Alvorada Papéis',
  'Boreal Transportes',
  'Cedro Móveis',
  'Delta Energia',
  'Farol Segurança',
  'Lótus Alimentos',
]
const GOODS = ['Orquídea', 'Jacarandá', 'Turmalina', 'Andorinha', 'Safira', 'Manacá', 'Cruzeiro', 'Pitanga']
const MONTHS = ['janeiro', 'fevereiro', 'março', 'abril', 'maio', 'junho', 'julho', 'agosto', 'setembro', 'outubro']

const money = (n: number) => `R$ ${((n * 137) % 8900) + 300},00`
const day = (n: number) => `${(n % 27) + 1}/${(n % 12) + 1}/2027`

/** Creates similar documents of an office, each with questions about it. Those in `heldBack` were not used for tuning. */
const documentsFor = (n: number) => {
  const [city, person, firm, goods] = [CITIES, PEOPLE, FIRMS, GOODS].map(all => all[n % all.length])
  const month = MONTHS[Math.floor(n / 10) % 10]
  return [
    {
      name: `contrato ${n}.md`,
      text: `# Instrumento particular de prestação de serviços

Celebram este instrumento a Oficina Central Ltda. e ${firm}, representada por ${person}.

Valor mensal: ${money(n)}, com reajuste anual pelo IPCA. Vigência: até ${day(n)}, com renovação automática por igual período.

Rescisão: por escrito, com trinta dias de aviso. Inadimplência: encargos de 2% e juros de 1%. As partes elegem o foro da comarca da sede, tratam com sigilo o que souberem uma da outra e respondem pelos danos que seus prepostos causarem a terceiros no exercício das atividades aqui previstas.`,
      tuned: [
        `quanto custa por mês o contrato ${n}?`,
        `até quando a gente ainda está preso no contrato ${n}?`,
        `preciso saber quanto a gente gasta todo mês com o contrato ${n}`,
        `dá pra sair do contrato ${n} antes da hora?`,
      ],
      heldBack: [
        `quem assinou o contrato ${n} do lado do fornecedor?`,
        `o que acontece se eu pagar com atraso o boleto do contrato ${n}?`,
      ],
    },
    {
      name: `orçamento ${n + 300}.md`,
      text: `# Proposta comercial

Para: ${person}. Validade: ${day(n + 5)}.

Pintura externa com duas demãos, andaime e limpeza. Total: ${money(n + 40)}, metade na aprovação e metade na entrega. Execução em ${(n % 20) + 5} dias úteis a partir da aprovação.

Não estão incluídos reparos de alvenaria, impermeabilização e taxas da prefeitura. A equipe trabalha das oito às dezessete horas, traz o próprio material e recolhe os resíduos ao fim de cada jornada.`,
      tuned: [
        `quanto ficou o orçamento ${n + 300}?`,
        `alguém lembra quanto tempo leva o serviço do orçamento ${n + 300}?`,
        `o cliente aceitou o preço do orçamento ${n + 300}?`,
      ],
      heldBack: [
        `em quantos dias eles terminam a obra do orçamento ${n + 300}?`,
        `o orçamento ${n + 300} inclui o conserto do muro?`,
      ],
    },
    {
      name: `ficha ${person.toLowerCase()} ${n}.md`,
      text: `# Cadastro ${1000 + n}

Nome: ${person}. Residência: Rua das Acácias, ${n * 7}, ${city}. Celular: (15) 9${(n * 7919) % 10000}-${(n * 104729) % 10000}.

Prefere contato pela manhã. Compra desde ${2010 + (n % 15)}, paga com boleto, limite de ${money(n + 9)}. Últimos pedidos sem ocorrências. Pessoa autorizada a retirar: cônjuge. Observações do atendimento são anotadas aqui pelo vendedor responsável e valem para toda a loja.`,
      tuned: [`qual é o telefone do cadastro ${1000 + n}?`, `a que horas é melhor ligar para o cadastro ${1000 + n}?`],
      heldBack: [`onde mora a pessoa do cadastro ${1000 + n}?`, `quanto o cadastro ${1000 + n} pode comprar fiado?`],
    },
    {
      name: `preços ${goods.toLowerCase()} ${month}.md`,
      text: `# Linha ${goods}, ${month}

| item | unidade | dúzia |
| --- | ---: | ---: |
| cadeira | ${money(n)} | ${money(n * 11)} |
| mesa | ${money(n + 3)} | ${money(n * 13)} |
| armário | ${money(n + 7)} | ${money(n * 17)} |

Valores com impostos. Descontos acima de dez peças são tratados com a gerência. Frete por conta de quem recebe, salvo na região metropolitana.`,
      tuned: [
        `por quanto a gente vende a mesa ${goods} em ${month}?`,
        `quem paga a entrega da linha ${goods} de ${month}?`,
      ],
      heldBack: [
        `tem abatimento se o cliente levar muitas cadeiras da ${goods} em ${month}?`,
        `how much is the ${goods} table in ${month}?`,
      ],
    },
    {
      name: `filial ${city.toLowerCase()} ${month}.md`,
      text: `# Relatório da unidade ${city}, ${month}

Faturamento: ${money(n * 3)} mil. Quadro: ${(n % 30) + 8} colaboradores, com ${n % 4} afastamentos. Estoque parado: ${n % 9} semanas.

A unidade cumpriu a meta de visitas e ficou abaixo na de trocas. O gerente pede uma segunda empilhadeira e a revisão do telhado antes das chuvas. Reclamações: ${n % 13}, todas respondidas no prazo. Próxima auditoria em ${day(n)}.`,
      tuned: [
        `quantas pessoas trabalham em ${city} segundo ${month}?`,
        `o que está faltando em ${city}, conforme ${month}?`,
      ],
      heldBack: [`quanto vendeu a loja de ${city} em ${month}?`, `¿cuántos empleados hay en ${city} en ${month}?`],
    },
  ]
}

export const office = Array.from({ length: 40 }, (_, at) => documentsFor(at + 1)).flat()
