import type { ModelProvider } from '../../common/models'

/** The settings of a vendor's API, to which the person adds a key. The name is translated when shown. */
export type Preset = { id: string; name: string; baseUrl: string } & Partial<
  Pick<ModelProvider, 'kind' | 'protocol' | 'thinking' | 'nativeSearch' | 'vision' | 'visionModel'>
>

export const LLM_PRESETS: Preset[] = [
  { id: 'openai', name: 'OpenAI', baseUrl: 'https://api.openai.com/v1/chat/completions', vision: true },
  {
    id: 'deepseek',
    name: 'DeepSeek',
    baseUrl: 'https://api.deepseek.com/chat/completions',
    thinking: 'deepseek',
    vision: true,
  },
  {
    id: 'qwen',
    name: 'Qwen (DashScope)',
    baseUrl: 'https://dashscope-intl.aliyuncs.com/compatible-mode/v1/chat/completions',
    thinking: 'qwen',
    nativeSearch: true,
    vision: true,
    visionModel: 'qwen3.7-plus',
  },
  { id: 'groq', name: 'Groq', baseUrl: 'https://api.groq.com/openai/v1/chat/completions' },
  { id: 'mistral', name: 'Mistral', baseUrl: 'https://api.mistral.ai/v1/chat/completions' },
  { id: 'openrouter', name: 'OpenRouter', baseUrl: 'https://openrouter.ai/api/v1/chat/completions' },
  {
    id: 'wan',
    name: 'Wan / DashScope (imagem)',
    baseUrl: 'https://dashscope-intl.aliyuncs.com/api/v1/services/aigc/image-generation/generation',
    kind: 'image',
    protocol: 'wan-dashscope',
  },
  {
    id: 'dalle',
    name: 'OpenAI (imagem)',
    baseUrl: 'https://api.openai.com/v1/images/generations',
    kind: 'image',
    protocol: 'openai-image',
  },
]

/** Where somebody without a key can get one. Names are the vendors' own; the texts are translated when shown. */
export const API_DIRECTORY = [
  {
    name: 'DeepSeek',
    page: 'https://platform.deepseek.com',
    colour: '#4d6bfe',
    text: 'Raciocínio forte por uma fração do preço das americanas — compatível com o padrão OpenAI.',
  },
  {
    name: 'Qwen (Alibaba)',
    page: 'https://www.alibabacloud.com/product/modelstudio',
    colour: '#615ced',
    text: 'Modelos da Alibaba: bom custo-benefício e busca web nativa.',
  },
  {
    name: 'Kimi (Moonshot AI)',
    page: 'https://platform.moonshot.ai',
    colour: '#2563eb',
    text: 'Kimi, da Moonshot AI: contexto gigante — ótimo para ler documentos longos.',
  },
  {
    name: 'Augure',
    page: 'https://augureai.ca',
    colour: '#0ea5a4',
    text: 'IA canadense independente para empresas e governo.',
  },
  {
    name: 'Maritaca',
    page: 'https://www.maritaca.ai',
    colour: '#2e9e5b',
    text: 'Modelos brasileiros com português excelente.',
  },
  {
    name: 'GigaChat (Sber)',
    page: 'https://developers.sber.ru/portal/products/gigachat-api',
    colour: '#21a038',
    text: 'IA russa da Sber — alternativa fora do ecossistema americano.',
  },
  {
    name: 'ChatGPT (OpenAI)',
    page: 'https://platform.openai.com',
    colour: '#10a37f',
    text: 'ChatGPT, da OpenAI: o padrão do mercado — qualidade de ponta, preço de ponta.',
  },
  {
    name: 'Gemini (Google)',
    page: 'https://aistudio.google.com',
    colour: '#4285f4',
    text: 'Gemini, do Google: integrado ao Android e ao Workspace.',
  },
  {
    name: 'Claude (Anthropic)',
    page: 'https://console.anthropic.com',
    colour: '#d97757',
    text: 'Claude, da Anthropic: excelente em texto longo e código.',
  },
]
