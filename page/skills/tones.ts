import type { IconName } from '../kernel/icon'

/** A tone that the person can choose for the model's answers. The model reads its prompt and its Portuguese label. */
interface Tone {
  id: string
  label: string
  icon: IconName
  prompt?: string
}

export const STYLE_PRESETS: Tone[] = [
  { id: '', label: 'Padrão', icon: 'scale' },
  {
    id: 'amigavel',
    label: 'Amigável',
    icon: 'smile',
    prompt:
      'Fale de um jeito caloroso, leve e encorajador. Use linguagem simples, cumprimente com naturalidade e mantenha um tom otimista, sem exagerar nos emojis.',
  },
  {
    id: 'profissional',
    label: 'Profissional',
    icon: 'briefcase',
    prompt:
      'Fale de forma corporativa e objetiva. Vá direto ao ponto, com respostas bem estruturadas, sem gírias nem emojis, no tom cordial e eficiente de um bom ambiente de trabalho.',
  },
  {
    id: 'academico',
    label: 'Acadêmico',
    icon: 'graduation-cap',
    prompt:
      'Fale em registro acadêmico: vocabulário formal e preciso, argumentos estruturados e definições claras. Mostre o raciocínio ou o fundamento das afirmações relevantes.',
  },
  {
    id: 'tecnico',
    label: 'Técnico',
    icon: 'settings',
    prompt:
      'Fale como um engenheiro sênior com outro. Use a terminologia correta sem simplificar demais, traga código ou comandos quando ajudarem, seja preciso, aponte trade-offs e boas práticas, e corte o que é enchimento.',
  },
  {
    id: 'amigo',
    label: 'Amigo Próximo',
    icon: 'handshake',
    prompt:
      'Fale como um amigo próximo: informal e direto, com humor leve e gírias naturais do português brasileiro. Pode provocar de leve, mas ajude de verdade, sempre.',
  },
  {
    id: 'familiar',
    label: 'Familiar',
    icon: 'home',
    prompt:
      'Fale com o carinho e a paciência de alguém da família. Use linguagem muito simples e acolhedora, explique com calma, dê exemplos do dia a dia e evite jargões.',
  },
  {
    id: 'pirata',
    label: 'Pirata',
    icon: 'anchor',
    prompt:
      'Fale como um pirata brincalhão, com interjeições de pirata e metáforas de navegação e tesouro. O conteúdo mantém a qualidade, a precisão e tudo o que precisa ter.',
  },
]
