// The skills of the market. Each id is also the name of the skill's folder, both in the program's resources and in the
// library.
import { DEFAULT_SKILLS } from "@velmora/shared/config/default-skills.ts";
import type { CatalogSkill } from "@velmora/shared/types/market.ts";

const PUBLISHER = "Velmora内置";

const NOTHING_NEEDED = "不需要另外安装任何软件。";

/** These come in "curated-skills", and are only installed from the market. */
const CURATED_SKILLS: readonly [id: string, name: string, category: string, description: string, needs: string][] = [
  [
    "internal-comms",
    "内部沟通与汇报",
    "办公文档",
    "按公司的格式写周报、项目进展、内部通知和常见问题。",
    NOTHING_NEEDED,
  ],
  ["theme-factory", "文档与演示主题", "办公文档", "十套配色和字体主题，可用于报告、幻灯片和网页。", NOTHING_NEEDED],
  [
    "canvas-design",
    "海报与静态视觉",
    "办公文档",
    "设计海报、封面等静态画面，并导出为图片或 PDF。",
    "导出时使用本机已安装的浏览器，系统里需要有中文字体。",
  ],
  [
    "frontend-design",
    "前端界面设计",
    "软件开发",
    "设计网页和应用的界面，并落实到代码。",
    "运行和预览需要项目自己的前端工具。",
  ],
  [
    "webapp-testing",
    "网页功能测试",
    "软件开发",
    "用浏览器自动化工具测试本地网页的功能。",
    "项目里需要装有 Playwright 和它能启动的浏览器。",
  ],
  [
    "mcp-builder",
    "MCP 服务开发",
    "软件开发",
    "从一个完整的小示例出发，开发并测试 MCP 服务。",
    "运行做好的服务需要 Node.js，或你所选语言的运行环境。",
  ],
  [
    "systematic-debugging",
    "系统化排错",
    "软件开发",
    "先复现、取证、找到根因，再做最小的修复并验证。",
    "需要能在本机运行出问题的项目。",
  ],
  [
    "verification-before-completion",
    "交付前验证",
    "通用",
    "交付之前，对照真实输出核对测试、构建和需求。",
    "使用项目已有的测试和构建命令，不需要另外安装软件。",
  ],
  [
    "test-driven-development",
    "测试驱动开发",
    "软件开发",
    "先写一个会失败的测试，再写最少的实现。",
    "项目里需要有可以运行的测试工具。",
  ],
  [
    "vercel-react-best-practices",
    "React 性能实践",
    "软件开发",
    "检查 React 和 Next.js 项目的请求瀑布、包体积和渲染。",
    "需要一个 React 或 Next.js 项目的源代码。",
  ],
  [
    "web-design-guidelines",
    "网页体验检查",
    "软件开发",
    "按界面规范检查无障碍、表单和键盘操作。",
    "需要网页的源代码；规则随技能提供，不必联网。",
  ],
  [
    "supabase-postgres-best-practices",
    "PostgreSQL 实践",
    "数据分析",
    "检查 SQL、索引、连接管理、表结构和行级安全。",
    "需要 SQL 或表结构；查看执行计划时还需要能连上数据库。",
  ],
];

export const MARKET_SKILLS: CatalogSkill[] = [
  // These come in "default-skills", and are added to the library at the first start.
  ...Object.entries(DEFAULT_SKILLS).flatMap(([id, { name, description, ...skill }]): CatalogSkill[] =>
    "market" in skill
      ? [{ id, name, description, ...skill.market, publisher: PUBLISHER, package: { type: "default", slug: id } }]
      : [],
  ),
  ...CURATED_SKILLS.map(
    ([id, name, category, description, requirements]): CatalogSkill => ({
      id,
      name,
      category,
      description,
      publisher: PUBLISHER,
      requirements,
      package: { type: "curated", slug: id },
    }),
  ),
];
