// Samples of what users have in their cloud accounts: knowledge bases, and installed skills.

export interface KnowledgeBase {
  readonly id: string;
  readonly name: string;
  /**
   * Title and text are the two fields that `bestMatches` reads, so documents can be ranked like
   * judgments.
   */
  readonly documents: readonly { readonly title: string; readonly text: string }[];
}

export interface Skill {
  readonly skill_id: string;
  readonly execution_hint: 'local' | 'cloud_delegate';
  readonly name: string;
  readonly instructions: string;
  /**
   * The order matters: in the samples, later steps build on earlier ones, such as fetching a
   * report after submitting the task.
   */
  readonly workflow_steps: readonly string[];
  /**
   * In the samples this is a plain map from the name of an input to its description, not a JSON
   * Schema. It is empty if the skill needs no input.
   */
  readonly input_schema: object;
}

/**
 * Only one user has entries. Looking up any other user gives undefined, although the type doesn't
 * show it.
 */
export const KNOWLEDGE_BASES_BY_USER: Readonly<Record<string, readonly KnowledgeBase[]>> = {
  'lawyer-lin': [
    {
      id: 'kb-contracts',
      name: '合同审查要点',
      documents: [
        {
          title: '采购合同审查要点',
          text: '采购合同重点看验收：写明验收标准、期限和逾期不验收的后果。本所建议验收期不超过十个工作日，质保金不超过合同价款的百分之五。',
        },
        {
          title: '违约金条款的写法',
          text: '违约金按逾期金额的日万分之五起草，并写明计算基数。对方坚持更高比例时，保留实际损失的证明材料，以备法院调整。',
        },
        {
          title: '争议解决条款',
          text: '优先约定委托人所在地法院管辖。约定仲裁的，写全仲裁机构的名称，避免条款无效。',
        },
      ],
    },
    {
      id: 'kb-labour',
      name: '劳动用工问答',
      documents: [
        {
          title: '试用期常见问题',
          text: '试用期长短跟着合同期限走。解除前先核对录用条件是否书面告知、考核记录是否由员工签字，两样缺一样就不要发解除通知。',
        },
        {
          title: '离职交接清单',
          text: '离职当日完成工作交接、物品归还和账号注销，双方签字后开具离职证明，经济补偿在办结交接时支付。',
        },
      ],
    },
  ],
};

/**
 * Uses the same user key as the knowledge bases. The two samples cover both values of
 * `execution_hint`: one has inputs and local steps, the other hands the work to a cloud task.
 */
export const SKILLS_BY_USER: Readonly<Record<string, readonly Skill[]>> = {
  'lawyer-lin': [
    {
      skill_id: 'demand-letter',
      execution_hint: 'local',
      name: '催款函要点',
      instructions: '帮助律师准备一封催款函，语气克制，事实准确。',
      workflow_steps: [
        '核对欠款金额、合同依据和付款期限',
        '写明催告内容，给对方七日的履行期限',
        '说明逾期后果，并列出需要随函寄送的证据',
      ],
      input_schema: { debtor: '欠款方名称', amount: '欠款金额' },
    },
    {
      skill_id: 'contract-report',
      execution_hint: 'cloud_delegate',
      name: '合同审查报告',
      instructions: '对整份合同出具审查报告，需要云端的专业能力。',
      workflow_steps: ['提交合同审查任务', '取回报告并说明主要风险'],
      input_schema: {},
    },
  ],
};
