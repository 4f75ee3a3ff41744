// Lets the model load the instructions of a skill that the user has installed.
import { createHostPlugin } from '../hostTool.ts';

export default createHostPlugin({
  face: 'skillTools',
  route: 'skill.load',
  name: 'load_skill',
  description:
    '读取一个已安装技能的说明卡（指令、步骤、输入参数），随后按其中的步骤完成用户的任务。结果提示改用 cloud_delegate 时照做。',
  properties: { skillId: { type: 'string', description: '技能编号' } },
  required: ['skillId'],
});
